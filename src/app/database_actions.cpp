// The actions that build, update and query the database of a profile.

#include "app/actions.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "foundation/errors.h"
#include "foundation/ipc_files.h"
#include "logproc/database_loader.h"
#include "tasks/database_writing.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"

namespace {

// The first steps are followed by those that builds and updates have in common.
void DefineSteps(RunContext& ctx, std::vector<std::string> steps) {
  std::ranges::copy(GetReadingSteps(ctx), std::back_inserter(steps));
  std::ranges::copy(GetDerivedTableSteps(), std::back_inserter(steps));
  DefineProgressSteps(ctx, steps);
}

void Load(RunContext& ctx, SQLDatabase& database, ReadMode mode) {
  DatabaseLoader loader(ctx, database);
  ReadAllLogSources(ctx, database.GetProfile(), loader, mode);
  SetNodeBool(ctx, database.GetProfile().GetDatabaseInfo().GetNode(ctx), "initial_build_done", true);
  loader.Finish(ctx);
  UpdateDerivedTables(ctx, database);
  ReportBuildSummary(ctx, database.GetFiles().GetDirectory(), mode == ReadMode::All);
}

void BuildDatabaseAction(RunContext& ctx) {
  RegisterTask(ctx);
  LockDatabaseForWriting(ctx);
  DefineSteps(ctx, {"erasing_database"});
  StartProgressStep(ctx, "erasing_database", 1);
  auto database = SQLDatabase::Create(ctx, GetCurrentProfile(ctx));
  Load(ctx, *database, ReadMode::All);
}

void UpdateDatabaseAction(RunContext& ctx) {
  Profile& profile = GetCurrentProfile(ctx);
  if (!SQLDatabase::IsBuilt(ctx, profile)) return BuildDatabaseAction(ctx);
  RegisterTask(ctx);
  LockDatabaseForWriting(ctx);
  DefineSteps(ctx, {});
  SQLDatabase database(ctx, profile, DatabaseFiles::ReadWrite);
  Load(ctx, database, ReadMode::New);
}

void ExecuteSqlQueryAction(RunContext& ctx) {
  std::string query = GetNodeString(ctx, ctx.processState.commandLine, "sql_query");
  if (query.empty()) RaiseText(ctx, "You must specify a query with -sq");
  RequireProfile(ctx);
  std::unique_ptr<LocalFileTable> result = GetCurrentDatabase(ctx).Query(ctx, query);
  if (!result) return;
  std::string line;
  for (colnum_t col = 0; col < result->GetNumColumns(); col++) {
    if (col > 0) line += ", ";
    line += result->GetColumnName(col);
  }
  *ctx.outputStream << line << '\n';
  for (rownum_t row = 0; row < result->GetNumRows(); row++) {
    line.clear();
    for (colnum_t col = 0; col < result->GetNumColumns(); col++) {
      if (col > 0) line += ", ";
      line += result->GetCellValueAsString(ctx, row, col);
    }
    *ctx.outputStream << line << '\n';
  }
  ctx.outputStream->flush();
}

const ActionFamily actions({
    {"build_database", "bd", BuildDatabaseAction, DatabaseChange::Rebuilds},
    {"update_database", "ud", UpdateDatabaseAction, DatabaseChange::Adds},
    {"execute_sql_query", "esq", ExecuteSqlQueryAction},
});

}  // namespace

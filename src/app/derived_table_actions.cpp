// The actions that bring the tables of a database up to date, or make them anew, without reading log data.

#include "app/actions.h"
#include "base/errors.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/field_indices.h"
#include "database/server/server_main_table.h"
#include "database/server/server_tables.h"
#include "database/server/table_copies.h"
#include "database/upkeep.h"
#include "database/xref_groups.h"
#include "tasks/database_writing.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"

namespace {

std::string_view GetCommandLineOption(RunContext& ctx, const char* name) {
  return OptionText(ctx, ctx.processState.commandLine, name);
}

bool IsRebuildForced(RunContext& ctx) {
  return OptionBool(ctx, ctx.processState.commandLine, "force_rebuild", false);
}

SQLDatabase OpenForWriting(RunContext& ctx) {
  Profile& profile = GetCurrentProfile(ctx);
  RegisterTask(ctx);
  LockDatabaseForWriting(ctx, profile.GetName());
  return SQLDatabase(ctx, profile, DatabaseFiles::ReadWrite);
}

void UpdateTables(RunContext& ctx, SQLDatabase& database) {
  DefineProgressSteps(ctx, GetUpkeepSteps(ctx, database.GetProfile()));
  UpdateAllTables(ctx, database);
}

void UpdateCrossReferenceTableAction(RunContext& ctx) {
  const std::string_view wanted = GetCommandLineOption(ctx, "cross_reference_table");
  if (wanted.empty()) throw PlainError("You must specify a cross-reference table (with -crt)");
  SQLDatabase database = OpenForWriting(ctx);
  const size_t numGroups = GetXrefGroupCount(ctx, database.GetProfile());
  bool isFound = wanted == "all";
  for (size_t group = 0; group < numGroups; group++) {
    if (wanted != "all" && wanted != std::to_string(group)) continue;
    isFound = true;
    if (IsRebuildForced(ctx)) ForgetXrefTable(ctx, database, group);
  }
  if (!isFound) {
    throw PlainError("There is no cross-reference table '" + std::string(wanted) + "'. Use \"all\" or a number below " +
                     std::to_string(numGroups));
  }
  UpdateTables(ctx, database);
}

void RebuildCrossReferenceTablesAction(RunContext& ctx) {
  SetNodeBool(ctx, ctx.processState.commandLine, "force_rebuild", true);
  if (GetCommandLineOption(ctx, "cross_reference_table").empty())
    SetNodeString(ctx, ctx.processState.commandLine, "cross_reference_table", "all");
  UpdateCrossReferenceTableAction(ctx);
}

int FindNamedField(RunContext& ctx, SQLDatabase& database, std::string_view name) {
  const int field = database.GetFields(ctx).FindField(name);
  if (field == -1) throw PlainError("Unknown database field '" + std::string(name) + "'");
  return field;
}

void UpdateHierarchyTablesAction(RunContext& ctx) {
  const std::string_view name = GetCommandLineOption(ctx, "field_name");
  if (name.empty()) throw PlainError("You must specify a field name (with -fn)");
  SQLDatabase database = OpenForWriting(ctx);
  const int field = FindNamedField(ctx, database, name);
  if (IsRebuildForced(ctx)) {
    ForgetHierarchy(ctx, database, field);
    if (database.IsOnServer()) ForgetTableCopies(ctx, database);
  }
  UpdateTables(ctx, database);
}

void RebuildHierarchiesAction(RunContext& ctx) {
  SetNodeBool(ctx, ctx.processState.commandLine, "force_rebuild", true);
  UpdateHierarchyTablesAction(ctx);
}

void RebuildIndicesAction(RunContext& ctx) {
  SQLDatabase database = OpenForWriting(ctx);
  const DatabaseFieldSet& fields = database.GetFields(ctx);
  const std::string_view wanted = GetCommandLineOption(ctx, "field_name");
  if (!wanted.empty()) FindNamedField(ctx, database, wanted);
  StartProgressStep(ctx, indexingStep, 1);
  const std::unique_ptr<LocalFileTable> table = database.OpenMainTable();
  for (const MainTableColumn& column : GetIndexedColumns(ctx, fields)) {
    if (!wanted.empty() && wanted != fields.GetField(column.field).GetName()) continue;
    if (database.IsOnServer()) {
      IndexServerColumn(ctx, database.ConnectToServer(ctx), column.name);
    } else {
      MakeFieldIndex(ctx, database, *table, column);
    }
  }
  FinishProgressStep(ctx, indexingStep);
  SetOperationResult(ctx, GetMessageText(ctx, "$lang_admin.log.rebuild_database_indices_data_description"));
}

const ActionFamily derivedTableActions({
    {"update_cross_reference_table", "ucrt", UpdateCrossReferenceTableAction},
    {"rebuild_cross_reference_tables", "rcrt", RebuildCrossReferenceTablesAction},
    {"update_database_hierarchy_tables", "udht", UpdateHierarchyTablesAction},
    {"rebuild_database_hierarchies", "rdh", RebuildHierarchiesAction},
    {"rebuild_database_indices", "rdi", RebuildIndicesAction},
});

}  // namespace

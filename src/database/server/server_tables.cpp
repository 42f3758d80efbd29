#include "database/server/server_tables.h"

#include <algorithm>
#include <set>

#include "config/node_access.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/parallel_jobs.h"
#include "database/server/row_upload.h"
#include "database/server/server_main_table.h"
#include "database/server/table_copies.h"
#include "foundation/errors.h"
#include "foundation/hooks.h"
#include "foundation/split_string.h"
#include "tasks/task_progress.h"

namespace {

// In the database's info: where its tables are, and their names.
constexpr const char* placeOption = "server";
constexpr const char* namesOption = "server_tables";

constexpr const char* serverStep = "updating_normalization_tables";

std::string DescribePlace(const SQLServer& server) {
  return server.GetName() + "/" + server.database + "/" + server.GetFullTableName("*");
}

}  // namespace

void UpdateServerTables(RunContext& ctx, SQLDatabase& database) {
  if (!database.IsOnServer()) return;
  StartProgressStep(ctx, serverStep, 1);
  {
    const DerivedTablesInUse inUse(ctx, database);
    if (database.GetRowsOnServer(ctx) < database.GetNumRows()) {
      RowUpload(ctx, database).Finish(ctx, database.GetNumRows());
      database.GetProfile().GetDatabaseInfo().Write(ctx);
    }
    UpdateTableCopies(ctx, database);
  }
  const FileLock lock = LockDerivedTables(ctx, database.GetProfile());
  database.LeaveRowsToServer(ctx);
  FinishProgressStep(ctx, serverStep);
}

std::vector<std::string> GetUpkeepSteps(RunContext& ctx, const Profile& profile) {
  std::vector<std::string> steps = GetDerivedTableSteps();
  if (GetSQLServerType(ctx, profile) != SQLServerType::Internal) steps.push_back(serverStep);
  return steps;
}

bool HasServerTables(RunContext& ctx, Profile& profile) {
  const std::string place = DescribePlace(GetSQLServer(ctx, profile));
  return OptionText(ctx, profile.GetDatabaseInfo().GetNode(ctx), placeOption) == place;
}

void CheckServerIsFree(RunContext& ctx, Profile& profile) {
  if (GetSQLServerType(ctx, profile) == SQLServerType::Internal) return;
  if (HasServerTables(ctx, profile)) return;
  const SQLServer server = GetSQLServer(ctx, profile);
  const auto connection = SQLConnection::Connect(ctx, server, SQLConnection::CreateDatabase);
  const std::set<std::string> existing = connection->ListTables();
  for (const std::string& name : GetServerTableNames(ctx, profile, server)) {
    if (!existing.contains(name)) continue;
    RaiseMessage(ctx, "$lang_messages.ERROR_SQL_TABLE_EXISTS",
                 {server.GetName(), server.database, server.GetFullTableName(name), profile.GetName()});
  }
}

void ClaimServerTables(RunContext& ctx, Profile& profile) {
  if (HasServerTables(ctx, profile)) return;
  CheckServerIsFree(ctx, profile);
  DatabaseInfo& info = profile.GetDatabaseInfo();
  const SQLServer server = GetSQLServer(ctx, profile);
  std::string names;
  for (const std::string& name : GetServerTableNames(ctx, profile, server)) names += (names.empty() ? "" : ",") + name;
  SetNodeString(ctx, info.GetNode(ctx), placeOption, DescribePlace(server));
  SetNodeString(ctx, info.GetNode(ctx), namesOption, names);
  info.Write(ctx);
}

void PassServerTables(RunContext& ctx, Profile& profile, Profile& newProfile) {
  ConfigNode* info = profile.GetDatabaseInfo().GetNode(ctx);
  for (const char* option : {placeOption, namesOption}) {
    if (ConfigNode* node = info->FindSubnode(ctx, option))
      SetNodeString(ctx, newProfile.GetDatabaseInfo().GetNode(ctx), option, node->GetText(ctx));
  }
}

void DropServerTables(RunContext& ctx, Profile& profile) {
  if (profile.GetOption(ctx, "database.options.server.type", "internal_sql") == "internal_sql") return;
  ConfigNode* info = profile.GetDatabaseInfo().GetNode(ctx);
  if (!info->FindSubnode(ctx, placeOption)) return;
  if (!HasServerTables(ctx, profile)) return;  // the profile does not say any more how to get there
  const SQLServer server = GetSQLServer(ctx, profile);
  const std::set<std::string> existing =
      SQLConnection::Connect(ctx, server, SQLConnection::CreateDatabase)->ListTables();
  std::vector<sstring> names = SplitString(OptionText(ctx, info, namesOption), ",");
  std::erase_if(names, [&](const sstring& name) { return !existing.contains(name); });
  // The server waits for the disk after each table: side by side they take a quarter of the time.
  constexpr size_t numJobs = 8;
  std::vector<Job> jobs;
  for (size_t job = 0; job < std::min(names.size(), numJobs); job++) {
    jobs.push_back([&, job](RunContext& ctx) {
      const auto connection = SQLConnection::Connect(ctx, server, SQLConnection::ExistingDatabase);
      for (size_t i = job; i < names.size(); i += numJobs) {
        connection->Run("drop table " + connection->GetTableName(names[i]));
      }
    });
  }
  RunJobs(ctx, jobs);
}

static const bool hooksRegistered = [] {
  hooks.deleteServerTables = [](RunContext& ctx, ConfigNode* profile) {
    DropServerTables(ctx, GetProfile(ctx, profile));
  };
  return true;
}();

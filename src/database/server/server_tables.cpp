#include "database/server/server_tables.h"

#include <set>

#include "config/node_access.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/server/row_upload.h"
#include "database/server/server_main_table.h"
#include "database/server/table_copies.h"
#include "foundation/errors.h"
#include "foundation/split_string.h"

namespace {

// In the database's info: where its tables are, and their names.
constexpr const char* placeOption = "server";
constexpr const char* namesOption = "server_tables";

std::string DescribePlace(const SQLServer& server) {
  return server.GetName() + "/" + server.database + "/" + server.GetFullTableName("*");
}

}  // namespace

void UpdateServerTables(RunContext& ctx, SQLDatabase& database) {
  if (!database.IsOnServer()) return;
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
  ConfigNode* info = profile.GetDatabaseInfo().GetNode(ctx);
  if (!info->FindSubnode(ctx, placeOption) || GetSQLServerType(ctx, profile) == SQLServerType::Internal) return;
  if (!HasServerTables(ctx, profile)) return;  // the profile does not say any more how to get there
  const auto connection = SQLConnection::Connect(ctx, GetSQLServer(ctx, profile), SQLConnection::CreateDatabase);
  for (const sstring& name : SplitString(OptionText(ctx, info, namesOption), ",")) connection->DropTableIfExists(name);
}

#include "database/server/server_tables.h"

#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <ranges>
#include <set>

#include "config/node_access.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/main_table.h"
#include "database/parallel_jobs.h"
#include "database/server/row_upload.h"
#include "database/server/server_table.h"
#include "database/table_access.h"
#include "database/upkeep_mark.h"
#include "database/upkeep_plan.h"
#include "foundation/errors.h"
#include "foundation/file_trees.h"
#include "foundation/split_string.h"
#include "sql/sql_times.h"
#include "tables/table_cells.h"

namespace {

// In the database's info: which server has the tables, and their names.
constexpr const char* placeOption = "server";
constexpr const char* namesOption = "server_tables";

constexpr const char* sessionMark = "sessions_on_server.cfg";
constexpr const char* sessionMarkKey = "last_main_table_line_number_processed_plus_one";

std::string DescribePlace(const SQLServer& server) {
  return server.GetName() + "/" + server.database + "/" + server.GetFullTableName("*");
}

// What the server gets of one field.
struct FieldTables {
  int field;
  uint32_t uploaded = 0;  // items that it has
  uint32_t numItems = 0;
  ServerTable items;
  std::optional<ServerTable> subitems, bottomLevelItems;  // the fields that have hierarchies
  std::string localSubitems, localBottomLevelItems;
};

// In the database's info: the highest number of an item that the server has.
std::string GetMarkPath(const DatabaseFieldDef& field) {
  return std::string("items.") + field.GetName() + ".maximum_itemnum_uploaded";
}

// The name that a table of a field has on the server, which may not allow long ones.
std::string GetServerName(const SQLServer& server, int field, const std::string& name, const char* kind) {
  const size_t longest = server.type == SQLServerType::Oracle ? 30 : 64;
  return server.GetFullTableName(name).size() <= longest ? name : "dbf" + std::to_string(field) + kind;
}

std::vector<FieldTables> ListFieldTables(RunContext& ctx, SQLDatabase& database, const SQLServer& server,
                                         const UpkeepPlan& plan) {
  const DatabaseFieldSet& fields = database.GetFields(ctx);
  ConfigNode* info = database.GetProfile().GetDatabaseInfo().GetNode(ctx);
  std::vector<FieldTables> all;
  for (const MainTableColumn& column : GetMainTableColumns(ctx, fields)) {
    if (column.kind != MainTableColumn::Item) continue;
    const int field = column.field;
    const DatabaseFieldDef& definition = fields.GetField(field);
    const std::string number = std::to_string(field);
    FieldTables& tables = all.emplace_back(FieldTables{.field = field});
    tables.uploaded = OptionInt(ctx, info, GetMarkPath(definition), 0);
    tables.numItems = database.GetItems(ctx, field).GetNumItems();
    const int length = OptionInt(ctx, definition.GetNode(), "sql_field_length", 200);
    tables.items = {.name = GetServerName(server, field, GetItemTableName(definition), "itemnum"),
                    .columns = {{"itemnum", SQLColumn::Int, 4}, {column.name, SQLColumn::Text, length}},
                    .hasKey = true,
                    .indices = {{"ii" + number + "n", column.name}}};
    auto hierarchy = std::ranges::find(plan.hierarchies, field, &Hierarchy::field);
    if (hierarchy == plan.hierarchies.end()) continue;
    tables.localSubitems = hierarchy->subitems;
    tables.localBottomLevelItems = hierarchy->bottomLevelItems;
    tables.subitems = {.name = GetServerName(server, field, hierarchy->subitems, "subitem"),
                       .columns = {{"superitem", SQLColumn::Int, 4}, {"subitem", SQLColumn::Int, 4}},
                       .indices = {{"sui" + number, "subitem"}, {"spi" + number, "superitem"}}};
    tables.bottomLevelItems = {.name = GetServerName(server, field, hierarchy->bottomLevelItems, "bottomlevelitem"),
                               .columns = {{"superitem", SQLColumn::Int, 4}, {"bottomlevelitem", SQLColumn::Int, 4}},
                               .indices = {{"bliblii" + number, "bottomlevelitem"}, {"blisui" + number, "superitem"}}};
  }
  return all;
}

// Adds the pairs of a table of hierarchies whose second item is new. They stand at its end.
void SendPairs(RunContext& ctx, SQLConnection& connection, DatabaseFiles& files, const std::string& localName,
               const ServerTable& table, uint32_t uploaded) {
  auto pairs = OpenLocalFileTable(ctx, files, localName, true);
  const char* rows = pairs->GetRows(ctx);
  auto getItem = [&](rownum_t row) { return ReadIntCell(rows + row * pairs->GetRowSize(), pairs->GetColumn(1)); };
  const rownum_t first = *std::ranges::partition_point(
      std::views::iota(rownum_t{0}, pairs->GetNumRows() + 1),
      [&](rownum_t row) { return row < pairs->GetNumRows() && getItem(row) <= uploaded; });
  const std::string outdated = table.columns[1].name + " > " + std::to_string(uploaded);
  ContinueServerTable(ctx, connection, table, uploaded == 0, outdated,
                      [&](SQLTableLoader& loader) { SendRows(ctx, *pairs, {first}, loader); });
}

void SendFieldTables(RunContext& ctx, SQLConnection& connection, DatabaseFiles& files, const FieldTables& tables) {
  const std::string outdated = "itemnum > " + std::to_string(tables.uploaded);
  ItemNums& items = files.GetItems(ctx, tables.field);
  ContinueServerTable(ctx, connection, tables.items, tables.uploaded == 0, outdated, [&](SQLTableLoader& loader) {
    for (uint32_t item = tables.uploaded + 1; item <= tables.numItems; item++) {
      const char* text = items.GetItemFromNum(ctx, item);
      loader.AddInt(item);
      loader.AddText(text ? text : "");
    }
  });
  if (!tables.subitems) return;
  SendPairs(ctx, connection, files, tables.localSubitems, *tables.subitems, tables.uploaded);
  SendPairs(ctx, connection, files, tables.localBottomLevelItems, *tables.bottomLevelItems, tables.uploaded);
}

// The earliest entry among those whose sessions the server does not have.
int64_t FindEarliestTime(RunContext& ctx, DatabaseFiles& files, rownum_t firstRow) {
  auto mainTable = OpenLocalFileTable(ctx, files, "main_table", true);
  const TableColumn& dateTime = mainTable->GetColumn(mainTable->GetColumnNumber(ctx, "date_time"));
  int64_t earliest = INT64_MAX;
  ReadBlocks(ctx, *mainTable, {firstRow}, [&](const char* row, rownum_t, size_t count) {
    for (; count > 0; count--, row += mainTable->GetRowSize()) {
      earliest = std::min(earliest, ReadIntCell(row, dateTime));
    }
  });
  return earliest;
}

// An update changes only sessions that end so late that its entries can belong to them. They stand at the end.
void SendSessions(RunContext& ctx, SQLConnection& connection, DatabaseFiles& files, const SessionSource& source,
                  rownum_t numEntries) {
  const std::string markPath = files.GetDirectory() + sessionMark;
  UpkeepMark mark = ReadUpkeepMark(ctx, markPath, sessionMarkKey).value_or(UpkeepMark());
  const bool isNew = mark.covered == 0 || mark.settings != source.Describe();
  if (!isNew && mark.covered >= numEntries) return;

  auto sessions = OpenLocalFileTable(ctx, files, "sessions", true);
  const TableColumn& end = sessions->GetColumn(sessions->GetColumnNumber(ctx, "ssession_end"));
  int64_t firstEnd = 0;
  if (!isNew && source.rules.timeout != 0) {
    firstEnd = std::max<int64_t>(FindEarliestTime(ctx, files, mark.covered) - source.rules.timeout, 0);
  }
  const char* rows = sessions->GetRows(ctx);
  const rownum_t first =
      *std::ranges::partition_point(std::views::iota(rownum_t{0}, sessions->GetNumRows() + 1), [&](rownum_t row) {
        return row < sessions->GetNumRows() && ReadIntCell(rows + row * sessions->GetRowSize(), end) < firstEnd;
      });
  const ServerTable table = {.name = "sessions",
                             .columns = GetServerColumns(*sessions),
                             .hasKey = true,
                             .indices = {{"sessions_end", "ssession_end"}}};
  const std::string outdated = "ssession_end >= '" + std::string(FormatSQLTime(firstEnd)) + "'";
  ContinueServerTable(ctx, connection, table, isNew, outdated,
                      [&](SQLTableLoader& loader) { SendRows(ctx, *sessions, {first}, loader); });
  WriteUpkeepMark(ctx, markPath, sessionMarkKey, {.covered = numEntries, .settings = source.Describe()});
}

std::vector<std::string> GetServerTableNames(RunContext& ctx, Profile& profile, const SQLServer& server) {
  const DatabaseFieldSet& fields = profile.GetDatabaseFields(ctx);
  std::vector<std::string> names = {"main_table", "sessions"};
  for (const MainTableColumn& column : GetMainTableColumns(ctx, fields)) {
    if (column.kind != MainTableColumn::Item) continue;
    const DatabaseFieldDef& field = fields.GetField(column.field);
    names.push_back(GetServerName(server, column.field, GetItemTableName(field), "itemnum"));
    names.push_back(GetServerName(server, column.field, GetSubitemTableName(field), "subitem"));
    names.push_back(GetServerName(server, column.field, GetBottomLevelItemTableName(field), "bottomlevelitem"));
  }
  return names;
}

// Those of the same items are sent by one job, as an ItemNums belongs to one thread.
std::vector<std::vector<FieldTables>> GroupByItems(std::vector<FieldTables> all, const DatabaseFiles& files) {
  std::map<int, std::vector<FieldTables>> groups;
  for (FieldTables& tables : all) {
    if (tables.uploaded == tables.numItems) continue;
    groups[files.GetField(tables.field).fieldOfItems].push_back(std::move(tables));
  }
  std::vector<std::vector<FieldTables>> result;
  for (auto& [field, group] : groups) result.push_back(std::move(group));
  return result;
}

void SendTables(RunContext& ctx, SQLDatabase& database) {
  SQLConnection& connection = database.ConnectToServer(ctx);
  const UpkeepPlan plan(ctx, database);
  DatabaseFiles& files = database.GetFiles();
  const uint64_t numEntries = database.GetNumRows();
  const std::vector<FieldTables> all = ListFieldTables(ctx, database, connection.GetServer(), plan);

  using SendingJob = std::function<void(RunContext & ctx, SQLConnection & connection)>;
  std::vector<SendingJob> jobs;
  if (plan.sessions) {
    jobs.push_back([&](RunContext& ctx, SQLConnection& connection) {
      SendSessions(ctx, connection, files, *plan.sessions, numEntries);
    });
  }
  uint64_t newItems = 0;
  const auto groups = GroupByItems(all, files);
  for (const std::vector<FieldTables>& group : groups) {
    for (const FieldTables& tables : group) newItems += tables.numItems - tables.uploaded;
    jobs.push_back([&](RunContext& ctx, SQLConnection& connection) {
      for (const FieldTables& tables : group) SendFieldTables(ctx, connection, files, tables);
    });
  }

  constexpr uint64_t fewItems = 20'000;  // they take less time than more connections
  if (newItems < fewItems) {
    for (const SendingJob& job : jobs) job(ctx, connection);
  } else {
    std::vector<Job> connected;
    for (const SendingJob& job : jobs) {
      connected.push_back([&](RunContext& ctx) {
        job(ctx, *SQLConnection::Connect(ctx, connection.GetServer(), SQLConnection::ExistingDatabase));
      });
    }
    RunJobs(ctx, connected);
  }
  if (groups.empty()) return;
  DatabaseInfo& info = database.GetProfile().GetDatabaseInfo();
  for (const FieldTables& tables : all) {
    SetNodeInt(ctx, info.GetNode(ctx), GetMarkPath(database.GetFields(ctx).GetField(tables.field)), tables.numItems);
  }
  info.Write(ctx);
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
    SendTables(ctx, database);
  }
  const FileLock lock = LockDerivedTables(ctx, database.GetProfile());
  database.LeaveRowsToServer(ctx);
}

void ForgetServerTables(RunContext& ctx, SQLDatabase& database) {
  DatabaseInfo& info = database.GetProfile().GetDatabaseInfo();
  ConfigNode* node = info.GetNode(ctx);
  if (ConfigNode* marks = node->FindSubnode(ctx, "items")) node->DeleteSubnode(ctx, marks);
  info.Write(ctx);
  DeleteFileRetry(ctx, database.GetFiles().GetDirectory() + sessionMark);
}

void CheckServerIsFree(RunContext& ctx, Profile& profile) {
  if (GetSQLServerType(ctx, profile) == SQLServerType::Internal) return;
  const SQLServer server = GetSQLServer(ctx, profile);
  if (OptionText(ctx, profile.GetDatabaseInfo().GetNode(ctx), placeOption) == DescribePlace(server)) return;
  const auto connection = SQLConnection::Connect(ctx, server, SQLConnection::CreateDatabase);
  const std::set<std::string> existing = connection->ListTables();
  for (const std::string& name : GetServerTableNames(ctx, profile, server)) {
    if (!existing.contains(name)) continue;
    RaiseMessage(ctx, "$lang_messages.ERROR_SQL_TABLE_EXISTS",
                 {server.GetName(), server.database, server.GetFullTableName(name), profile.GetName()});
  }
}

void ClaimServerTables(RunContext& ctx, Profile& profile) {
  DatabaseInfo& info = profile.GetDatabaseInfo();
  const SQLServer server = GetSQLServer(ctx, profile);
  const std::string place = DescribePlace(server);
  if (OptionText(ctx, info.GetNode(ctx), placeOption) == place) return;
  CheckServerIsFree(ctx, profile);
  std::string names;
  for (const std::string& name : GetServerTableNames(ctx, profile, server)) names += (names.empty() ? "" : ",") + name;
  SetNodeString(ctx, info.GetNode(ctx), placeOption, place);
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
  const std::string place(OptionText(ctx, info, placeOption));
  if (place.empty() || GetSQLServerType(ctx, profile) == SQLServerType::Internal) return;
  const SQLServer server = GetSQLServer(ctx, profile);
  if (DescribePlace(server) != place) return;  // the profile does not say any more how to get there
  auto connection = SQLConnection::Connect(ctx, server, SQLConnection::CreateDatabase);
  for (const sstring& name : SplitString(OptionText(ctx, info, namesOption), ",")) connection->DropTableIfExists(name);
}

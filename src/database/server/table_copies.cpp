/*
 * Finds out which rows of the items, hierarchies and sessions the server lacks, and has them sent.
 * TableList first looks at what tables are there and how far they reach, then compares this with
 * the marks kept here. A table that lags becomes a ServerTable, with a condition for the rows to
 * delete, a range of rows to send and a function that loads them. SendNewRows gets these, and the
 * marks are written only after it, so that a run killed before then does the same again. The names
 * of the tables on the server are also made here.
 */
#include "database/server/table_copies.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>

#include "base/file_trees.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/main_table.h"
#include "database/server/server_mark.h"
#include "database/server/server_table.h"
#include "database/server/upload_progress.h"
#include "database/table_access.h"
#include "database/upkeep_mark.h"
#include "database/upkeep_plan.h"
#include "engine/tables/row_search.h"
#include "engine/tables/table_cells.h"
#include "net/sql/sql_times.h"
#include "tasks/safe_points.h"

namespace {

constexpr uint32_t itemsBetweenSafePoints = 16'384;
constexpr const char* sessionCopyMark = "sessions_on_server.cfg";

// In the database's info: the highest number of an item that the server has.
std::string GetItemMark(const DatabaseFieldDef& field) {
  // Has to begin with the node that ForgetTableCopies deletes.
  return std::string("items.") + field.GetName() + ".maximum_itemnum_uploaded";
}

// The name that a table of a field has on a server, which may not allow long ones.
std::string GetServerName(const SQLServer& server, int field, const std::string& name, const char* kind) {
  // The length is judged with prefix and suffix. If it is too much, the subitems of field 12 stand
  // in "dbf12subitem". Both forms end with the kind, from which LookAtServer tells the column.
  const bool fits = server.GetFullTableName(name).size() <= server.GetLongestName();
  return fits ? std::string(ToLowerASCII(name)) : "dbf" + std::to_string(field) + kind;
}

// The first row with at least this number in a column that ascends.
rownum_t FindFirst(LocalFileTable& table, std::string_view columnName, int64_t number) {
  const char* rows = table.GetRows();
  const TableColumn& column = table.RequireColumn(columnName);
  return FindFirstRow(table.GetNumRows(),
                      [&](rownum_t row) { return ReadIntCell(rows + row * table.GetRowSize(), column) < number; });
}

// The earliest entry from this row of the main table on.
int64_t FindEarliestTime(DatabaseFiles& files, rownum_t firstRow) {
  auto mainTable = OpenLocalFileTable(files, "main_table", true);
  const TableColumn& dateTime = mainTable->RequireColumn("date_time");
  // Entries need not stand in the order of time, so each from there on is read. Without any,
  // INT64_MAX remains.
  int64_t earliest = INT64_MAX;
  ForEachBlock(*mainTable, {firstRow}, [&](const char* row, rownum_t, size_t count) {
    for (; count > 0; count--, row += mainTable->GetRowSize()) {
      earliest = std::min(earliest, ReadIntCell(row, dateTime));
    }
  });
  return earliest;
}

// Finds out which tables of the server lack rows.
class TableList {
 public:
  TableList(SQLDatabase& database, SQLConnection& connection)
      : database(database),
        fields(database.GetFields()),
        files(database.GetFiles()),
        server(connection.GetServer()),
        plan(database) {
    // Comes first, since AddField and AddSessions judge by what it finds.
    LookAtServer(connection);
    for (const MainTableColumn& column : GetMainTableColumns(fields)) {
      if (column.kind == MainTableColumn::Item) AddField(column);
    }
    if (plan.sessions) AddSessions();
  }

  const std::vector<ServerTable>& GetTables() const { return tables; }
  // For statements that know the sessions by the name that earlier databases had for those in the order of their
  // entries.
  void MakeSessionsView(SQLConnection& connection) const {
    // Called after the rows are sent, as the view selects from the sessions table, which may have
    // just been made.
    if (!plan.sessions || existing.contains(sessionsView)) return;
    const auto sessions = OpenLocalFileTable(files, "sessions", true);
    try {
      connection.Run("create view " + connection.GetTableName(sessionsView) + " as select " +
                     connection.GetColumnNames(GetServerColumns(*sessions, server)) + " from " +
                     connection.GetTableName("sessions"));
    } catch (const SQLStatementError& error) {  // not everybody who may make tables may make views
      RunContext& ctx = database.GetContext();
      ReportWarning(ctx, "$lang_messages.MSG_NO_SESSIONS_VIEW", {GetErrorText(ctx, error)});
    }
  }
  // When the server has all rows.
  void WriteMarks() {
    // AddField has changed the info in memory already; the new marks are written to the disk only
    // here.
    if (hasNewItems) database.GetProfile().GetDatabaseInfo().Write();
    if (newSessionMark) WriteUpkeepMark(files.GetDirectory() + sessionCopyMark, coveredRowsKey, *newSessionMark);
  }

 private:
  // Somebody may have deleted tables of the server, or emptied them. Finds the highest numbers of items in those that
  // are there and begin with an item, or end with it.
  void LookAtServer(SQLConnection& connection) {
    existing = connection.ListTables();
    std::vector<std::string> names;
    std::string statement;
    for (const std::string& name : GetServerTableNames(database.GetProfile(), server)) {
      // Names that end otherwise are skipped, such as main_table and those of the bottom level
      // items, of which CountUploaded checks only that they exist.
      const char* column = name.ends_with("itemnum") ? "itemnum" : name.ends_with("subitem") ? "subitem" : nullptr;
      if (!column || !existing.contains(name)) continue;
      // One statement asks for all tables: "select 0, max(itemnum) from a union all select 1,
      // max(subitem) from b". The number leads each row back to its name, as the rows may come in
      // any order.
      statement += (names.empty() ? "select " : " union all select ") + std::to_string(names.size()) + ", max(" +
                   column + ") from " + connection.GetTableName(name);
      names.push_back(name);
    }
    if (names.empty()) return;
    auto result = connection.Query(statement);
    while (result->FetchNextRow()) highestItems[names[result->GetInt(0)]] = result->GetInt(1);
  }

  // How many items of a field the server has in all of its tables.
  uint32_t CountUploaded(int field, const Hierarchy* hierarchy) const {
    const DatabaseFieldDef& definition = fields.GetField(field);
    ConfigNode* info = database.GetProfile().GetDatabaseInfo().GetNode();
    const uint32_t uploaded = OptionInt(info, GetItemMark(definition), 0);
    // A table is lacking if it is absent or ends before the expected number. More than expected is
    // accepted: a run that ended before it wrote its marks can leave such rows, and the condition
    // for outdated rows covers them.
    auto lacks = [&](const std::string& name, const char* kind, uint32_t expected) {
      const std::string nameThere = GetServerName(server, field, name, kind);
      auto highest = highestItems.find(nameThere);
      return !existing.contains(nameThere) || (highest != highestItems.end() && highest->second < expected);
    };
    if (lacks(GetItemTableName(definition), "itemnum", uploaded)) return 0;
    if (!hierarchy) return uploaded;
    // A single item is the root, which is below nothing, so that no pair is expected then.
    const uint32_t belowRoot = uploaded == 1 ? 0 : uploaded;
    const bool isDamaged =
        lacks(hierarchy->subitems, "subitem", belowRoot) || lacks(hierarchy->bottomLevelItems, "bottomlevelitem", 0);
    // Damage to one table of a field makes all its tables anew, since they share one mark.
    return isDamaged ? 0 : uploaded;
  }

  void AddField(const MainTableColumn& column) {
    auto found = std::ranges::find(plan.hierarchies, column.field, &Hierarchy::field);
    const Hierarchy* hierarchy = found == plan.hierarchies.end() ? nullptr : &*found;
    const uint32_t uploaded = CountUploaded(column.field, hierarchy);
    const uint32_t numItems = database.GetItems(column.field).GetNumItems();
    if (uploaded == numItems) return;
    hasNewItems = true;
    SetNodeInt(database.GetProfile().GetDatabaseInfo().GetNode(), GetItemMark(fields.GetField(column.field)), numItems);

    AddItems(column, uploaded, numItems);
    if (!hierarchy) return;
    AddPairs(column.field, hierarchy->subitems, "subitem", {"sui", "spi"}, uploaded);
    AddPairs(column.field, hierarchy->bottomLevelItems, "bottomlevelitem", {"bliblii", "blisui"}, uploaded);
  }

  void AddItems(const MainTableColumn& column, uint32_t uploaded, uint32_t numItems) {
    const DatabaseFieldDef& field = fields.GetField(column.field);
    const int length = OptionInt(field.GetNode(), "sql_field_length", 200);
    const std::string columnName = GetServerColumnName(server, column.name, column.field, true);
    // The range counts item n as row n - 1: with 7 items there and 10 here it is 7 to 10, the end
    // not included, for items 8 to 10, and "itemnum > 7" is outdated on the server. The function
    // is called later, so it holds copies of the numbers and a reader of its own.
    tables.push_back(
        {.name = GetServerItemTable(server, fields, column.field),
         .columns = {{"itemnum", SQLColumn::Int, 4}, {columnName, SQLColumn::Text, length}},
         .hasKey = true,
         .indices = {{"ii" + std::to_string(column.field) + "n", columnName}},
         .isNew = uploaded == 0,
         .outdated = "itemnum > " + std::to_string(uploaded),
         .newRows = {uploaded, numItems},
         .send = [=, ownFiles = NewReader(), number = column.field](SQLTableLoader& loader, UploadProgress* progress) {
           ItemNums& items = ownFiles->GetItems(number);
           for (uint32_t item = uploaded + 1; item <= numItems; item++) {
             // For 40,000 new items from 1 on, the run can be stopped and the progress moves at
             // items 16,384 and 32,768.
             if (item % itemsBetweenSafePoints == 0) {
               StopIfCancelled();
               if (progress) progress->AddRows(itemsBetweenSafePoints);
             }
             // A number without a text still gets a row, so the numbers on the server have no
             // gaps.
             const char* text = items.GetItemFromNum(item);
             loader.AddInt(item);
             loader.AddText(text ? text : "");
           }
         }});
  }

  // Two fields can have the same items, which only one thread may use.
  std::shared_ptr<DatabaseFiles> NewReader() {
    return std::make_shared<DatabaseFiles>(files.GetSettings(), DatabaseFiles::ReadOnly);
  }

  // The second items of the pairs ascend. Both have an index.
  void AddPairs(int field, const std::string& name, const char* kind, const std::array<std::string, 2>& indices,
                uint32_t uploaded) {
    const auto pairs = std::shared_ptr<LocalFileTable>(OpenLocalFileTable(files, name, true));
    // The reference is good only until the next table is added to the list, as the vector may then
    // move. Rows are chosen by their second item: with 7 items uploaded, the pairs from item 8 on
    // are sent, and the same limit tells what is outdated on the server.
    ServerTable& table = AddCopy(pairs, {FindFirst(*pairs, kind, uploaded + 1), pairs->GetNumRows()});
    table.name = GetServerName(server, field, name, kind);
    table.indices = {{indices[0] + std::to_string(field), kind}, {indices[1] + std::to_string(field), "superitem"}};
    table.isNew = uploaded == 0;
    table.outdated = kind + (" > " + std::to_string(uploaded));
  }

  // An update changes only sessions that end so late that its entries can belong to them. They stand at the end.
  void AddSessions() {
    // A missing file gives a mark with empty settings, which differ from what Describe returns, so
    // the table is made anew.
    const UpkeepMark mark =
        ReadUpkeepMark(files.GetDirectory() + sessionCopyMark, coveredRowsKey).value_or(UpkeepMark());
    const UpkeepMark newMark = {.covered = database.GetNumRows(), .settings = plan.sessions->Describe()};
    const bool isNew = mark.settings != newMark.settings || !existing.contains("sessions");
    if (!isNew && mark.covered == newMark.covered) return;
    newSessionMark = newMark;

    const int64_t timeout = plan.sessions->rules.timeout;
    // With a timeout of 1,800 seconds and the earliest new entry at 10,000, sessions that end at
    // 8,200 or later are sent again. Without a timeout no end is early enough to be final, so all
    // of them are.
    const int64_t firstEnd = isNew || timeout == 0 ? 0 : FindEarliestTime(files, mark.covered) - timeout;
    const auto sessions = std::shared_ptr<LocalFileTable>(OpenLocalFileTable(files, "sessions", true));
    // Relies on the sessions standing in the order of their ends.
    ServerTable& table = AddCopy(sessions, {FindFirst(*sessions, "ssession_end", firstEnd), sessions->GetNumRows()});
    table.name = "sessions";
    table.hasKey = true;
    table.indices = {{"sessions_end", "ssession_end"}};
    table.isNew = isNew;
    // Covers on the server just what is sent again. The limit can be negative when the times are
    // small, and is then raised to 0.
    table.outdated = "ssession_end >= " + QuoteSQLTime(std::max<int64_t>(firstEnd, 0));
  }

  // Fills in what the table here tells; the caller sets the name, the indices and the condition
  // for outdated rows. The function shares ownership of the table, which so stays open until the
  // rows are sent.
  ServerTable& AddCopy(std::shared_ptr<LocalFileTable> table, RowRange newRows) {
    return tables.emplace_back(ServerTable{.columns = GetServerColumns(*table, server),
                                           .newRows = newRows,
                                           .send = [=](SQLTableLoader& loader, UploadProgress* progress) {
                                             LoadRows(*table, newRows, loader, progress);
                                           }});
  }

  SQLDatabase& database;
  const DatabaseFieldSet& fields;
  DatabaseFiles& files;
  const SQLServer& server;
  const UpkeepPlan plan;
  std::set<std::string> existing;               // tables of the server
  std::map<std::string, int64_t> highestItems;  // in some of them

  std::vector<ServerTable> tables;
  bool hasNewItems = false;
  std::optional<UpkeepMark> newSessionMark;
};

}  // namespace

void UpdateTableCopies(SQLDatabase& database, UploadProgress& progress) {
  SQLConnection& connection = database.ConnectToServer();
  TableList list(database, connection);
  SendNewRows(connection, list.GetTables(), &progress);
  // A view that the server refuses costs a warning, and the marks are still written.
  list.MakeSessionsView(connection);
  list.WriteMarks();
}

// Touches nothing on the server. Without the marks CountUploaded returns 0 and AddSessions finds
// no settings, so that both treat the tables as new.
void ForgetTableCopies(SQLDatabase& database) {
  DatabaseInfo& info = database.GetProfile().GetDatabaseInfo();
  ConfigNode* node = info.GetNode();
  if (ConfigNode* marks = node->FindSubnode("items")) node->DeleteSubnode(marks);
  info.Write();
  DeleteFileRetry(database.GetFiles().GetDirectory() + sessionCopyMark);
}

std::string GetServerItemTable(const SQLServer& server, const DatabaseFieldSet& fields, int field) {
  return GetServerName(server, field, GetItemTableName(fields.GetField(field)), "itemnum");
}

std::vector<std::string> GetServerTableNames(Profile& profile, const SQLServer& server) {
  const DatabaseFieldSet& fields = profile.GetDatabaseFields();
  // The order matters, as ClaimServerTables compares the list with the noted one name by name. It
  // has what may be there, not what is: each item field gives three names, even without a
  // hierarchy, so two such fields make 4 + 6 = 10.
  std::vector<std::string> names = {"main_table", "sessions", sessionsView, ServerMark::table};
  for (const MainTableColumn& column : GetMainTableColumns(fields)) {
    if (column.kind != MainTableColumn::Item) continue;
    const DatabaseFieldDef& field = fields.GetField(column.field);
    names.push_back(GetServerItemTable(server, fields, column.field));
    names.push_back(GetServerName(server, column.field, GetSubitemTableName(field), "subitem"));
    names.push_back(GetServerName(server, column.field, GetBottomLevelItemTableName(field), "bottomlevelitem"));
  }
  return names;
}

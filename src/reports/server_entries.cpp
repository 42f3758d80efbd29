/*
 * Fetches log entries from a server in parts and puts them into one local temporary table.
 * FetchEntries settles the select first, cuts the rows into ranges and sends one statement for
 * each, on separate connections when there are several. AnswerTable receives the answers in
 * whatever order they arrive and appends them in the order of the parts. The server may add up
 * equal entries, which then carry their number in a last column.
 */
#include "reports/server_entries.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "database/database.h"
#include "database/parallel_jobs.h"
#include "database/server/server_table.h"
#include "database/table_access.h"
#include "engine/tables/temporary_tables.h"
#include "net/sql/sql_connection.h"
#include "reports/entries_select.h"

namespace {

constexpr const char* countColumn = "number of entries";  // no field has a name like this

// Takes the answers to the parts of a query, whose rows then stand in the order of the parts.
class AnswerTable {
 public:
  AnswerTable(DatabaseFiles& files, const DatabaseFieldSet& fields, const SQLServer& server,
              const EntriesSelect& select)
      : server(server) {
    TableSchema columns;
    for (const MainTableColumn& column : select.GetColumns()) {
      const bool isItem = column.kind == MainTableColumn::Item;
      const char* type = isItem ? "database_itemnum" : column.kind == MainTableColumn::Float ? "float" : "int64";
      columns.push_back(MakeColumn(column.name, type, isItem ? fields.GetField(column.field).GetName() : ""));
    }
    if (select.AddsUp()) columns.push_back(MakeColumn(countColumn, "int64"));
    table = NewLocalFileTable(files, columns, NewTemporaryTableName());
    table->SetDropOnClose(true);
  }

  // Any thread may bring an answer.
  void Add(size_t part, SQLQueryResult& answer) {
    // Reading happens before the lock, so that threads wait for each other only while rows are
    // appended.
    std::vector<char> rows = ReadRows(answer);
    std::lock_guard lock(mutex);
    waiting[part] = std::move(rows);
    // If the parts arrive as 2, 0, 1, then 2 waits, 0 is written at once, and 1 releases 2. An
    // empty answer has to pass through here as well, or nextPart would stop at it.
    while (!waiting.empty() && waiting.begin()->first == nextPart) {
      const std::vector<char>& next = waiting.begin()->second;
      if (!next.empty()) std::ranges::copy(next, table->AddRows(next.size() / table->GetRowSize()));
      waiting.erase(waiting.begin());
      nextPart++;
    }
  }

  // Hands the table over, so it is to be called once and after the last Add.
  std::unique_ptr<LocalFileTable> Finish() {
    table->Save();
    return std::move(table);
  }

 private:
  std::vector<char> ReadRows(SQLQueryResult& answer) const {
    const size_t rowSize = table->GetRowSize();
    const std::vector<SQLColumn> columns = GetServerColumns(*table, server);
    std::vector<char> rows;
    while (answer.FetchNextRow()) {
      rows.resize(rows.size() + rowSize);
      ReadServerRow(answer, columns, *table, rows.data() + rows.size() - rowSize);
    }
    return rows;
  }

  const SQLServer& server;
  std::unique_ptr<LocalFileTable> table;
  std::mutex mutex;  // of what follows, and of the rows
  std::map<size_t, std::vector<char>> waiting;
  size_t nextPart = 0;
};

constexpr rownum_t rowsAtOnce = 131'072;  // of the main table, in one statement

// Servers are slow at adding up when little is alike.
bool IsWorthAddingUp(SQLDatabase& database, const EntriesSelect& select) {
  uint64_t groups = 1;
  for (size_t i = 0; i < select.GetColumns().size(); i++) {
    if (!select.IsGrouped(i)) continue;
    const MainTableColumn& column = select.GetColumns()[i];
    if (column.kind != MainTableColumn::Item) return false;
    // The product is the most groups there can be, and 32,768 is the limit: fields of 200 and 100
    // items give 20,000 and are added up, two of 200 give 40,000 and are not.
    groups *= database.GetItems(column.field).GetNumItems();
    if (groups > rowsAtOnce / 4) return false;
  }
  return true;
}

}  // namespace

QueriedEntries FetchEntries(SQLDatabase& database, SQLConnection& server, const EntriesQuery& query,
                            const RowRanges& ranges) {
  const DatabaseFieldSet& fields = database.GetFields();
  EntriesSelect select(fields, server.GetServer(), query);
  // Has to be decided before AnswerTable is made, whose columns depend on it.
  if (select.AddsUp() && !IsWorthAddingUp(database, select)) select.DoNotAddUp();
  const std::string mainTable = server.GetTableName("main_table");
  AnswerTable answers(database.GetFiles(), fields, server.GetServer(), select);

  const std::vector<RowRange> parts = CutIntoParts(ranges, database.GetNumRows(), rowsAtOnce);
  auto fetch = [&](SQLConnection& connection, size_t part) {
    answers.Add(part, *connection.Query(select.GetStatement(mainTable, parts[part])));
  };
  if (parts.size() == 1) {
    fetch(server, 0);
  } else {
    std::vector<Job> jobs;
    for (size_t part = 0; part < parts.size(); part++) {
      // Each job has a connection of its own, as jobs may run side by side, and copies `part`,
      // which changes with the loop.
      jobs.push_back(
          [&, part] { fetch(*SQLConnection::Connect(server.GetServer(), SQLConnection::ExistingDatabase), part); });
    }
    RunJobs(jobs);
  }

  QueriedEntries entries{.table = answers.Finish(), .areFiltered = select.IsFiltered()};
  entries.columns = FindColumns(*entries.table, fields);
  // AnswerTable puts the count last. Each part is added up by itself, so equal entries may come
  // once for each part.
  if (select.AddsUp()) entries.entryCount = &entries.table->GetColumn(entries.table->GetNumColumns() - 1);
  return entries;
}

/*
 * Keeps the main table on the server in line with the number of rows that the database counts
 * there, and reads rows back from it. Rows are numbered from 0 here, while loadorder starts at 1,
 * so row n has loadorder n + 1. PrepareServerMainTable comes before an upload; FetchRows and
 * ReadServerRows go the other way and raise an error when a row is missing.
 */
#include "database/server/server_main_table.h"

#include <algorithm>

#include "base/errors.h"
#include "config/node_access.h"
#include "database/database.h"
#include "database/parallel_jobs.h"
#include "database/server/server_table.h"
#include "database/server/server_tables.h"
#include "database/server/table_copies.h"
#include "tasks/safe_points.h"

namespace {

[[noreturn]] void RaiseRowsMissing(const SQLConnection& server) {
  throw Error("$lang_messages.ERROR_SQL_ROWS_MISSING",
              {server.GetServer().GetName(), server.GetServer().GetFullTableName("main_table")});
}

void FetchRange(SQLConnection& server, LocalFileTable& table, RowRange range) {
  ReadServerRows(server, table, range, [&](const char* rows, rownum_t first, size_t count) {
    table.PutRowsBack(first, {rows, count * table.GetRowSize()});
  });
}

}  // namespace

void ReadServerRows(SQLConnection& server, LocalFileTable& table, RowRange range, const RowBlockBody& body) {
  const std::vector<SQLColumn> columns = GetServerColumns(table, server.GetServer());
  // A range leaves out its end, and loadorder is one higher than the row: rows 100 to 199, as the
  // range {100, 200}, are those with loadorder 101 to 200.
  auto result = server.Query("select " + server.GetColumnNames(columns) + " from " + server.GetTableName("main_table") +
                             " where loadorder > " + std::to_string(range.first) +
                             " and loadorder <= " + std::to_string(range.end) + " order by loadorder");

  constexpr rownum_t rowsAtOnce = 8192;
  std::vector<char> rows;
  for (rownum_t first = range.first; first < range.end; first += rowsAtOnce) {
    StopIfCancelled();
    const rownum_t count = std::min(rowsAtOnce, range.end - first);
    // Sized anew for each block, as the last may be shorter, and zeroed so that no bytes of the
    // block before remain.
    rows.assign(count * table.GetRowSize(), 0);
    for (rownum_t i = 0; i < count; i++) {
      // The sorted loadorder must go up by one with each row. This notices a gap as well as an
      // early end, and needs loadorder to be the first column of the table.
      if (!result->FetchNextRow() || result->GetInt(0) != static_cast<int64_t>(first + i + 1)) {
        RaiseRowsMissing(server);
      }
      ReadServerRow(*result, columns, table, rows.data() + i * table.GetRowSize());
    }
    body(rows.data(), first, count);
  }
}

void CheckServerRows(SQLConnection& server, uint64_t numRows) {
  if (!server.TableExists("main_table")) RaiseRowsMissing(server);
  auto result = server.Query("select min(loadorder), max(loadorder) from " + server.GetTableName("main_table"));
  // Looks just at both ends; a gap between them shows when ReadServerRows comes to it. The highest
  // number may be above numRows, since an upload that broke off can leave rows behind that do not
  // count.
  const bool hasAll =
      result->FetchNextRow() && result->GetInt(0) == 1 && result->GetInt(1) >= static_cast<int64_t>(numRows);
  if (numRows > 0 && !hasAll) RaiseRowsMissing(server);
}

uint64_t PrepareServerMainTable(SQLDatabase& database) {
  ClaimServerTables(database);
  SQLConnection& server = database.ConnectToServer();
  const uint64_t numRows = database.GetRowsOnServer();
  if (numRows > 0) {
    CheckServerRows(server, numRows);
    // Rows that do not count would otherwise clash with the new ones, which get the same
    // loadorder.
    server.Run("delete from " + server.GetTableName("main_table") + " where loadorder > " + std::to_string(numRows));
  } else {
    ForgetTableCopies(database);  // the sessions name rows by their numbers
    server.DropTableIfExists("main_table");
    CreateTable(server, "main_table", GetServerColumns(*database.OpenMainTable(), server.GetServer()), true, {});
  }
  return numRows;
}

void FetchRows(SQLConnection& server, LocalFileTable& mainTable, RowRange range) {
  constexpr rownum_t manyRows = 200'000;
  if (range.end - range.first <= manyRows) return FetchRange(server, mainTable, range);
  std::vector<Job> jobs;
  // Of 500,000 rows, two jobs fetch 200,000 each and a third the last 100,000. Each has its own
  // connection and puts back rows that no other job touches.
  for (rownum_t first = range.first; first < range.end; first += manyRows) {
    // first is copied, because the loop changes it before the jobs run.
    jobs.push_back([&, first] {
      auto connection = SQLConnection::Connect(server.GetServer(), SQLConnection::ExistingDatabase);
      FetchRange(*connection, mainTable, {first, std::min(first + manyRows, range.end)});
    });
  }
  RunJobs(jobs);
}

static bool HasIndex(SQLConnection& server, const std::string& name) {
  if (server.GetServer().type != SQLServerType::MySQL) return false;  // then the server itself refuses a second one
  auto indices = server.Query("show index from " + server.GetTableName("main_table"));
  // The name of the index, in the third column of MySQL's answer, counted from 0.
  constexpr size_t keyName = 2;
  while (indices->FetchNextRow()) {
    if (indices->GetText(keyName) == name) return true;
  }
  return false;
}

void IndexServerColumn(SQLConnection& connection, const MainTableColumn& column) {
  const SQLServer& server = connection.GetServer();
  std::string name = "mt_" + column.name;
  // The full name has to fit, not just the part after the prefix. For field 12 the short one is
  // mt_dbf12.
  if (server.GetFullTableName(name).size() > server.GetLongestName()) name = "mt_dbf" + std::to_string(column.field);
  if (HasIndex(connection, server.GetFullTableName(name))) return;
  const bool hasItems = column.kind == MainTableColumn::Item;
  // The column name goes through GetServerColumnName as it did when the table was made, so a
  // shortened column is found by its short name.
  connection.Run("create index " + connection.GetTableName(name) + " on " + connection.GetTableName("main_table") +
                 " (" + server.QuoteName(GetServerColumnName(server, column.name, column.field, hasItems)) + ")");
}

/*
 * Translates between local tables and those on the server, and sends new rows. GetServerColumns,
 * LoadRows and ReadServerRow all go through the columns in the order of the local schema, so
 * values are matched by place and not by name. SendNewRows either replaces a server table or
 * deletes its outdated rows, then lets the table's send function fill a loader; with many rows
 * each table gets a connection of its own.
 */
#include "database/server/server_table.h"

#include <algorithm>

#include "database/parallel_jobs.h"
#include "database/server/upload_progress.h"
#include "database/table_access.h"
#include "engine/items/database_files.h"
#include "engine/tables/table_cells.h"

namespace {

SQLColumn::Type GetType(const TableColumn& column) {
  if (column.type == tct_float) return SQLColumn::Float;
  constexpr std::string_view times[] = {"date_time", "ssession_date_time", "ssession_begin", "ssession_end"};
  // Times are integers here like the rest, so only these names tell them apart.
  return std::ranges::find(times, column.name) == std::end(times) ? SQLColumn::Int : SQLColumn::Time;
}

// What a cell without a value holds here. The server has NULL in its place, which its count(distinct ...) passes over.
int64_t GetNoValue(const TableColumn& column) {
  return column.type == tct_database_itemnum ? 0 : nullInt;
}

rownum_t CountNewRows(const ServerTable& table) {
  return table.newRows.end - table.newRows.first;
}

void SendNewRows(SQLConnection& server, const ServerTable& table, UploadProgress* progress) {
  if (table.isNew) {
    server.DropTableIfExists(table.name);
    CreateTable(server, table.name, table.columns, table.hasKey, table.indices);
  }
  server.BeginTransaction();
  // Runs in the same transaction as the loading: if that fails, the outdated rows are still there.
  // A new table is made before the transaction starts, because MySQL commits when it creates or
  // drops a table.
  if (!table.isNew) server.Run("delete from " + server.GetTableName(table.name) + " where " + table.outdated);
  auto loader = SQLTableLoader::New(server, table.name, table.columns);
  table.send(*loader, progress);
  loader->Finish();
  server.Commit();
}

}  // namespace

void SendNewRows(SQLConnection& server, const std::vector<ServerTable>& tables, UploadProgress* progress) {
  rownum_t numRows = 0;
  for (const ServerTable& table : tables) numRows += CountNewRows(table);
  if (progress) progress->StartPart(numRows);
  constexpr rownum_t fewRows = 20'000;  // they take less time than more connections
  // The sum decides, not the single table: 12,000 and 9,000 new rows make 21,000 and go out in
  // parallel, though each table alone is below the limit.
  if (numRows < fewRows) {
    for (const ServerTable& table : tables) SendNewRows(server, table, progress);
    return;
  }
  std::vector<const ServerTable*> largestFirst;
  for (const ServerTable& table : tables) largestFirst.push_back(&table);
  // The largest table would hold up the end if its job began last. The list points into tables, so
  // the caller's vector must not change until the jobs are done.
  std::ranges::stable_sort(largestFirst, std::greater(), [](const ServerTable* table) { return CountNewRows(*table); });
  std::vector<Job> jobs;
  for (const ServerTable* table : largestFirst) {
    jobs.push_back([&server, table, progress] {
      const auto connection = SQLConnection::Connect(server.GetServer(), SQLConnection::ExistingDatabase);
      // So it writes the pages of an empty table at once, and not row by row.
      if (server.GetServer().type == SQLServerType::MySQL) {
        // Holds for this connection alone. MySQL may then skip looking for duplicates, so the rows
        // themselves must have unique keys.
        connection->Run("set unique_checks = 0, foreign_key_checks = 0");
      }
      SendNewRows(*connection, *table, progress);
    });
  }
  RunJobs(jobs);
}

std::string GetServerColumnName(const SQLServer& server, const std::string& name, int field, bool hasItems) {
  const bool isTaken = hasItems && EqualsIgnoreCase(name, "itemnum");  // in the table with the texts of the items
  // The field number makes the short name: a column itemnum with the items of field 7 becomes
  // dbf7, as does one whose name is too long.
  return name.size() <= server.GetLongestName() && !isTaken ? name : "dbf" + std::to_string(field);
}

std::vector<SQLColumn> GetServerColumns(LocalFileTable& table, const SQLServer& server) {
  std::vector<SQLColumn> columns;
  for (const TableColumn& column : table.GetSchema()) {
    const int field = table.GetDatabase().FindField(column.itemsField);
    const bool hasItems = column.type == tct_database_itemnum;
    columns.push_back({GetServerColumnName(server, column.name, field, hasItems), GetType(column),
                       static_cast<int>(column.integerBytes)});
  }
  return columns;
}

void LoadRows(LocalFileTable& table, RowRange rows, SQLTableLoader& loader, UploadProgress* progress) {
  std::vector<SQLColumn::Type> types;
  // Worked out once, as GetType compares names and the loop below runs for each cell.
  for (const TableColumn& column : table.GetSchema()) types.push_back(GetType(column));
  ForEachBlock(table, rows, [&](const char* row, rownum_t, size_t count) {
    if (progress) progress->AddRows(count);
    for (; count > 0; count--, row += table.GetRowSize()) {
      for (colnum_t col = 0; col < types.size(); col++) {
        const TableColumn& column = table.GetColumn(col);
        if (types[col] == SQLColumn::Float) {
          loader.AddFloat(ReadCell<double>(row, column));
        } else if (const int64_t value = ReadIntCell(row, column); types[col] == SQLColumn::Time) {
          // Times and floats go to the loader as they are; only the other integers are compared
          // with GetNoValue.
          loader.AddTime(value);
        } else if (value == GetNoValue(column)) {
          loader.AddNull();
        } else {
          loader.AddInt(value);
        }
      }
    }
  });
}

void ReadServerRow(const SQLQueryResult& result, const std::vector<SQLColumn>& columns, LocalFileTable& table,
                   char* row) {
  // The reverse of LoadRows. columns must come from GetServerColumns for this same table, and row
  // must have space for a whole row of it.
  for (colnum_t col = 0; col < columns.size(); col++) {
    const TableColumn& column = table.GetColumn(col);
    const SQLColumn::Type type = columns[col].type;
    if (type == SQLColumn::Float) {
      WriteCell(row, column, result.GetFloat(col));
    } else {
      const int64_t value = type == SQLColumn::Time ? result.GetTime(col) : result.GetInt(col);
      // NULL becomes what LoadRows had turned into it: 0 for item numbers, nullInt for other
      // columns.
      WriteIntCell(row, column, result.IsNull(col) ? GetNoValue(column) : value);
    }
  }
}

#include "database/server/server_table.h"

#include <algorithm>

#include "database/table_access.h"
#include "tables/table_cells.h"

namespace {

SQLColumn::Type GetType(const TableColumn& column) {
  if (column.type == tct_float) return SQLColumn::Float;
  constexpr std::string_view times[] = {"date_time", "ssession_date_time", "ssession_begin", "ssession_end"};
  return std::ranges::find(times, column.name) == std::end(times) ? SQLColumn::Int : SQLColumn::Time;
}

std::vector<SQLColumn::Type> GetTypes(LocalFileTable& table) {
  std::vector<SQLColumn::Type> types;
  for (const TableColumn& column : table.GetColumns()) types.push_back(GetType(column));
  return types;
}

// Servers can't index a whole long text, and nobody looks for one by its end.
std::string GetIndexedPart(SQLConnection& server, const ServerTable& table, const std::string& column) {
  constexpr int longest = 190;
  auto found = std::ranges::find(table.columns, column, &SQLColumn::name);
  const bool isLong = found->type == SQLColumn::Text && found->length > longest;
  return isLong && server.GetServer().type == SQLServerType::MySQL ? "(" + std::to_string(longest) + ")" : "";
}

void CreateIndices(RunContext& ctx, SQLConnection& server, const ServerTable& table) {
  const SQLServerType type = server.GetServer().type;
  for (const ServerTable::Index& index : table.indices) {
    server.Run("create index " + server.GetTableName(index.name) + " on " + server.GetTableName(table.name) + " (" +
               QuoteName(ctx, type, index.column) + GetIndexedPart(server, table, index.column) + ")");
  }
}

}  // namespace

void ContinueServerTable(RunContext& ctx, SQLConnection& server, const ServerTable& table, bool isNew,
                         const std::string& outdated, const std::function<void(SQLTableLoader& loader)>& send) {
  if (isNew) {
    server.DropTableIfExists(table.name);
    server.Run(MakeCreateTableStatement(ctx, server.GetServer(), table.name, table.columns, table.hasKey));
  }
  server.Run("start transaction");
  if (!isNew) server.Run("delete from " + server.GetTableName(table.name) + " where " + outdated);
  auto loader = SQLTableLoader::New(ctx, server, table.name, table.columns);
  send(*loader);
  loader->Finish();
  server.Run("commit");
  if (isNew) CreateIndices(ctx, server, table);
}

std::vector<SQLColumn> GetServerColumns(LocalFileTable& table) {
  std::vector<SQLColumn> columns;
  for (const TableColumn& column : table.GetColumns()) {
    columns.push_back({column.name, GetType(column), static_cast<int>(column.integerBytes)});
  }
  return columns;
}

void SendRows(RunContext& ctx, LocalFileTable& table, RowRange rows, SQLTableLoader& loader) {
  const std::vector<SQLColumn::Type> types = GetTypes(table);
  ReadBlocks(ctx, table, rows, [&](const char* row, rownum_t, size_t count) {
    for (; count > 0; count--, row += table.GetRowSize()) {
      for (colnum_t col = 0; col < types.size(); col++) {
        const TableColumn& column = table.GetColumn(col);
        if (types[col] == SQLColumn::Float) {
          loader.AddFloat(ReadCell<double>(row, column));
        } else if (const int64_t value = ReadIntCell(row, column); types[col] == SQLColumn::Time) {
          loader.AddTime(value);
        } else if (value == nullInt) {
          loader.AddNull();
        } else {
          loader.AddInt(value);
        }
      }
    }
  });
}

void ReadServerRow(const SQLQueryResult& result, LocalFileTable& table, char* row) {
  for (colnum_t col = 0; col < table.GetNumColumns(); col++) {
    const TableColumn& column = table.GetColumn(col);
    const SQLColumn::Type type = GetType(column);
    if (type == SQLColumn::Float) {
      WriteCell(row, column, result.GetFloat(col));
    } else {
      const int64_t value = type == SQLColumn::Time ? result.GetTime(col) : result.GetInt(col);
      WriteIntCell(row, column, result.IsNull(col) ? nullInt : value);
    }
  }
}

#include "sql/create_table.h"

#include <algorithm>

#include "sql/sql_table_loader.h"

namespace {

const char* GetIntegerType(SQLServerType server, int bytes) {
  const size_t size = bytes == 1 ? 0 : bytes == 2 ? 1 : bytes == 4 ? 2 : 3;
  constexpr const char* oracle[] = {"number(3)", "number(5)", "number(10)", "number(19)"};
  constexpr const char* others[] = {"smallint", "smallint", "int", "bigint"};  // a tinyint of MS SQL has no sign
  return server == SQLServerType::Oracle ? oracle[size] : others[size];
}

std::string GetTextType(SQLServerType server, int length) {
  switch (server) {
    case SQLServerType::MSSQL:  // counts pairs of bytes, of which some characters need two
      return length <= 2000 ? "nvarchar(" + std::to_string(2 * length) + ")" : "nvarchar(max)";
    case SQLServerType::Oracle:  // counts bytes
      return length <= 1000 ? "varchar2(" + std::to_string(4 * length) + ")" : "clob";
    default:  // 65,535 bytes are for all columns, but the long types count for little
      return (length <= 1000    ? "varchar(" + std::to_string(length) + ")"
              : length <= 16383 ? "text"
                                : "mediumtext") +
             std::string(" character set utf8mb4 collate utf8mb4_bin");
  }
}

std::string GetType(SQLServerType server, const SQLColumn& column) {
  switch (column.type) {
    case SQLColumn::Int:
      return GetIntegerType(server, column.length);
    case SQLColumn::Float:
      return "double precision";
    case SQLColumn::Time:
      return server == SQLServerType::Oracle ? "timestamp" : "datetime";
    case SQLColumn::Text:
      break;
  }
  return GetTextType(server, column.length);
}

std::string DescribeColumns(RunContext& ctx, SQLServerType server, const std::vector<SQLColumn>& columns, bool hasKey) {
  std::string parts;
  for (const SQLColumn& column : columns) {
    parts += (parts.empty() ? "" : ", ") + QuoteName(ctx, server, column.name) + " " + GetType(server, column);
  }
  return hasKey ? parts + ", primary key (" + QuoteName(ctx, server, columns[0].name) + ")" : parts;
}

// What an index can hold of a text: in MySQL it may be only the beginning. 0: none.
constexpr int longestIndexed = 190;
bool CanIndex(SQLServerType server, const SQLColumn& column) {
  const int longest = server == SQLServerType::MSSQL ? 425 : server == SQLServerType::Oracle ? 1000 : INT32_MAX;
  return column.type != SQLColumn::Text || column.length <= longest;
}

}  // namespace

std::string MakeCreateTableStatement(RunContext& ctx, const SQLServer& server, std::string_view table,
                                     const std::vector<SQLColumn>& columns, bool hasKey) {
  return "create table " + QuoteName(ctx, server.type, server.GetFullTableName(table)) + " (" +
         DescribeColumns(ctx, server.type, columns, hasKey) + ")";
}

void CreateTable(RunContext& ctx, SQLConnection& connection, std::string_view table,
                 const std::vector<SQLColumn>& columns, bool hasKey, const std::vector<SQLIndex>& indices) {
  const SQLServerType server = connection.GetServer().type;
  std::string parts = DescribeColumns(ctx, server, columns, hasKey);

  // MySQL waits for the disk after each statement of this kind.
  std::vector<std::string> furtherStatements;
  for (const SQLIndex& index : indices) {
    const SQLColumn& column = *std::ranges::find(columns, index.column, &SQLColumn::name);
    if (!CanIndex(server, column)) continue;
    const std::string name = connection.GetTableName(index.name), quoted = QuoteName(ctx, server, column.name);
    if (server == SQLServerType::MySQL) {
      const bool isLong = column.type == SQLColumn::Text && column.length > longestIndexed;
      parts += ", index " + name + " (" + quoted + (isLong ? "(" + std::to_string(longestIndexed) + ")" : "") + ")";
    } else {
      furtherStatements.push_back("create index " + name + " on " + connection.GetTableName(table) + " (" + quoted +
                                  ")");
    }
  }
  connection.Run("create table " + connection.GetTableName(table) + " (" + parts + ")");
  for (const std::string& statement : furtherStatements) connection.Run(statement);
}

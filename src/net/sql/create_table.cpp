/*
 * Turns a list of columns into the statement that creates a table in the dialect of the connected
 * server, and runs it. CreateTable takes the column list from DescribeColumns and asks
 * GetIndexedPart how much of a column an index may hold. MySQL gets the indices within that one
 * statement; the others get a "create index" for each, once the table is there.
 */
#include "net/sql/create_table.h"

#include <algorithm>

#include "net/sql/sql_connection.h"

namespace {

// A size other than 1, 2 or 4 gets the widest type. Oracle's digits are those of the largest
// signed number: 127 needs 3, 32767 needs 5.
const char* GetIntegerType(SQLServerType server, int bytes) {
  const size_t size = bytes == 1 ? 0 : bytes == 2 ? 1 : bytes == 4 ? 2 : 3;
  constexpr const char* oracle[] = {"number(3)", "number(5)", "number(10)", "number(19)"};
  constexpr const char* others[] = {"smallint", "smallint", "int", "bigint"};  // a tinyint of MS SQL has no sign
  return server == SQLServerType::Oracle ? oracle[size] : others[size];
}

// The length is in characters, each up to 4 bytes in UTF-8. So 2000 gives nvarchar(4000) and 1000
// gives varchar2(4000), the longest before the large types take over.
std::string GetTextType(SQLServerType server, int length) {
  switch (server) {
    case SQLServerType::MSSQL:  // counts pairs of bytes, of which some characters need two
      return length <= 2000 ? "nvarchar(" + std::to_string(2 * length) + ")" : "nvarchar(max)";
    case SQLServerType::Oracle:  // counts bytes
      return length <= 1000 ? "varchar2(" + std::to_string(4 * length) + ")" : "clob";
    default:  // 65,535 bytes are for all columns, but the long types count for little
      // A "text" holds 65,535 bytes: 16383 characters of 4 bytes make 65,532, and one more would
      // not fit. The binary collation keeps "a" and "A" apart.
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

// With a key there must be at least one column. The key takes the first one whole, so a text long
// enough to become "text", "clob" or "nvarchar(max)" cannot serve.
std::string DescribeColumns(const SQLServer& server, const std::vector<SQLColumn>& columns, bool hasKey) {
  std::string parts;
  for (const SQLColumn& column : columns) {
    parts += (parts.empty() ? "" : ", ") + server.QuoteName(column.name) + " " + GetType(server.type, column);
  }
  return hasKey ? parts + ", primary key (" + server.QuoteName(columns[0].name) + ")" : parts;
}

// What the server can index of a column; empty when that is nothing.
std::string GetIndexedPart(const SQLServer& server, const SQLColumn& column) {
  const std::string name = server.QuoteName(column.name);
  if (column.type != SQLColumn::Text) return name;
  // 425 characters can take 1700 bytes in an nvarchar, the limit of an SQL Server index. A clob
  // cannot be indexed this way at all. MySQL can index the start of a text: 190 characters are at
  // most 760 bytes, below the 767 of older InnoDB tables.
  switch (server.type) {
    case SQLServerType::MSSQL:
      return column.length <= 425 ? name : "";
    case SQLServerType::Oracle:
      return column.length <= 1000 ? name : "";
    default:
      return column.length <= 190 ? name : name + "(190)";
  }
}

}  // namespace

void CreateTable(SQLConnection& connection, std::string_view table, const std::vector<SQLColumn>& columns, bool hasKey,
                 const std::vector<SQLIndex>& indices) {
  const SQLServer& server = connection.GetServer();
  const std::string name = connection.GetTableName(table);
  std::string parts = DescribeColumns(server, columns, hasKey);
  std::vector<std::string> furtherStatements;
  for (const SQLIndex& index : indices) {
    // The index must name one of these columns letter for letter, since what the search finds is
    // dereferenced at once.
    const std::string indexed = GetIndexedPart(server, *std::ranges::find(columns, index.column, &SQLColumn::name));
    if (indexed.empty()) continue;
    const std::string indexName = connection.GetTableName(index.name);
    if (server.type == SQLServerType::MySQL) {  // which waits for the disk after each statement of this kind
      parts += ", index " + indexName + " (" + indexed + ")";
    } else {
      furtherStatements.push_back("create index " + indexName + " on " + name + " (" + indexed + ")");
    }
  }
  connection.Run("create table " + name + " (" + parts + ")");
  for (const std::string& statement : furtherStatements) connection.Run(statement);
}

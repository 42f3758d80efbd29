/*
 * Builds the "create table" statement for a list of columns and picks the loader that fills such a
 * table. Both depend on the type of the server: it decides the column types, and together with
 * readsLoadFiles the way on which the rows travel.
 */
#include "sql/sql_table_loader.h"

#include "sql/mysql/mysql_table_loader.h"
#include "sql/odbc/bulk_insert_loader.h"
#include "sql/odbc/odbc_table_loader.h"
#include "sql/odbc/sqlldr_loader.h"

static const char* GetIntegerType(SQLServerType server, int bytes) {
  const size_t size = bytes == 1 ? 0 : bytes == 2 ? 1 : bytes == 4 ? 2 : 3;
  // Digits for the largest signed value of each width: 127 has 3, 32767 has 5, 2147483647 has 10,
  // and that of 8 bytes has 19.
  constexpr const char* oracle[] = {"number(3)", "number(5)", "number(10)", "number(19)"};
  constexpr const char* others[] = {"smallint", "smallint", "int", "bigint"};  // a tinyint of MS SQL has no sign
  return server == SQLServerType::Oracle ? oracle[size] : others[size];
}

static std::string GetTextType(SQLServerType server, int length) {
  switch (server) {
    case SQLServerType::MSSQL:  // counts pairs of bytes, of which some characters need two
      // An nvarchar with a number ends at 4000, which is 2 * 2000.
      return length <= 2000 ? "nvarchar(" + std::to_string(2 * length) + ")" : "nvarchar(max)";
    case SQLServerType::Oracle:  // counts bytes
      // A character of UTF-8 takes up to 4 bytes, so 1000 of them fill a varchar2(4000).
      return length <= 1000 ? "varchar2(" + std::to_string(4 * length) + ")" : "clob";
    default:  // 65,535 bytes are for all columns, but the long types count for little
      // 16383 characters of 4 bytes are 65,532 bytes and fit into a text; one more would need
      // 65,536. The binary collation keeps "A" and "a" apart, also as keys.
      return (length <= 1000    ? "varchar(" + std::to_string(length) + ")"
              : length <= 16383 ? "text"
                                : "mediumtext") +
             std::string(" character set utf8mb4 collate utf8mb4_bin");
  }
}

// The length of a column counts bytes for Int and characters for Text; Float and Time ignore it.
static std::string GetTypeText(SQLServerType server, const SQLColumn& column) {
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

// Needs at least one column; the first one becomes the key.
std::string MakeCreateTableStatement(RunContext& ctx, const SQLServer& server, std::string_view table,
                                     const std::vector<SQLColumn>& columns, bool hasKey) {
  std::string statement = "create table " + QuoteName(ctx, server.type, server.GetFullTableName(table)) + " (";
  for (const SQLColumn& column : columns) {
    statement += QuoteName(ctx, server.type, column.name) + " " + GetTypeText(server.type, column) + ", ";
  }
  if (hasKey) statement += "primary key (" + QuoteName(ctx, server.type, columns[0].name) + "), ";
  // Each part ends with ", ", so the last "a int, " becomes "a int)".
  statement.replace(statement.size() - 2, 2, ")");
  return statement;
}

// MySQL is decided first, whatever readsLoadFiles says. The casts throw std::bad_cast when the
// class of the connection does not fit its server type.
std::unique_ptr<SQLTableLoader> SQLTableLoader::New(RunContext& ctx, SQLConnection& connection, std::string_view table,
                                                    std::vector<SQLColumn> columns) {
  const SQLServer& server = connection.GetServer();
  if (server.type == SQLServerType::MySQL) {
    return std::make_unique<MySQLTableLoader>(ctx, dynamic_cast<MySQLConnection&>(connection), table,
                                              std::move(columns));
  }
  if (!server.readsLoadFiles) {
    return std::make_unique<OdbcTableLoader>(ctx, dynamic_cast<OdbcSQLConnection&>(connection), table,
                                             std::move(columns));
  }
  if (server.type == SQLServerType::MSSQL) {
    return std::make_unique<BulkInsertLoader>(ctx, connection, table, std::move(columns));
  }
  return std::make_unique<SqlldrLoader>(ctx, connection, table, std::move(columns));
}

#include "sql/sql_table_loader.h"

#include "foundation/errors.h"
#include "sql/mysql/mysql_table_loader.h"

static std::string GetMySQLType(const SQLColumn& column) {
  switch (column.type) {
    case SQLColumn::Int:
      return column.length == 1 ? "tinyint" : column.length == 2 ? "smallint" : column.length == 4 ? "int" : "bigint";
    case SQLColumn::Float:
      return "double";
    case SQLColumn::Time:
      return "datetime";
    case SQLColumn::Text:
      break;
  }
  // The columns of a row can have 65,535 bytes in all; the long types count for little.
  const std::string type = column.length <= 1000    ? "varchar(" + std::to_string(column.length) + ")"
                           : column.length <= 16383 ? "text"
                                                    : "mediumtext";
  return type + " character set utf8mb4 collate utf8mb4_bin";
}

std::string MakeCreateTableStatement(RunContext& ctx, const SQLServer& server, std::string_view table,
                                     const std::vector<SQLColumn>& columns, bool hasKey) {
  std::string statement = "create table " + QuoteName(ctx, server.type, server.GetFullTableName(table)) + " (";
  for (const SQLColumn& column : columns) {
    statement += QuoteName(ctx, server.type, column.name) + " " + GetMySQLType(column) + ", ";
  }
  if (hasKey) statement += "primary key (" + QuoteName(ctx, server.type, columns[0].name) + "), ";
  statement.replace(statement.size() - 2, 2, ")");
  return statement;
}

std::unique_ptr<SQLTableLoader> SQLTableLoader::New(RunContext& ctx, SQLConnection& connection, std::string_view table,
                                                    std::vector<SQLColumn> columns) {
  if (auto* mysql = dynamic_cast<MySQLConnection*>(&connection)) {
    return std::make_unique<MySQLTableLoader>(ctx, *mysql, table, std::move(columns));
  }
  RaiseInternalError(ctx);
}

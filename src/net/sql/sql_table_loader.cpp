/*
 * Chooses the loader that suits a server and turns numbers and times into the texts that it takes.
 * New decides by server type and readsLoadFiles; the Add functions here all end in the loader's
 * own AddValue. TryLoading goes the whole way once, with a table of its own.
 */
#include "net/sql/sql_table_loader.h"

#include <unistd.h>

#include <charconv>

#include "base/errors.h"
#include "net/sql/create_table.h"
#include "net/sql/mysql/mysql_table_loader.h"
#include "net/sql/odbc/bulk_insert_loader.h"
#include "net/sql/odbc/odbc_table_loader.h"
#include "net/sql/odbc/sqlldr_loader.h"
#include "net/sql/sql_times.h"

std::unique_ptr<SQLTableLoader> SQLTableLoader::New(SQLConnection& connection, std::string_view table,
                                                    std::vector<SQLColumn> columns) {
  const SQLServer& server = connection.GetServer();
  if (server.type == SQLServerType::MySQL) {
    // The cast holds for connections from SQLConnection::Connect, which chooses their class by the
    // same type; for another class it throws.
    return std::make_unique<MySQLTableLoader>(dynamic_cast<MySQLConnection&>(connection), table, std::move(columns));
  }
  if (!server.readsLoadFiles) {
    return std::make_unique<OdbcTableLoader>(dynamic_cast<OdbcSQLConnection&>(connection), table, std::move(columns));
  }
  if (server.type == SQLServerType::MSSQL) {
    return std::make_unique<BulkInsertLoader>(connection, table, std::move(columns));
  }
  return std::make_unique<SqlldrLoader>(connection, table, std::move(columns));
}

void SQLTableLoader::AddInt(int64_t value) {
  char digits[24];
  AddValue({digits, std::to_chars(digits, std::end(digits), value).ptr});
}

void SQLTableLoader::AddFloat(double value) {
  char digits[32];
  // Without a precision to_chars writes the shortest text that reads back as the same double, with
  // a point in every locale.
  AddValue({digits, std::to_chars(digits, std::end(digits), value).ptr});
}

void SQLTableLoader::AddTime(int64_t secondsSince1970) {
  AddValue(FormatSQLTime(secondsSince1970));
}

void TryLoading(SQLConnection& connection) {
  const std::string table = "try_" + std::to_string(getpid());  // short, as Oracle wants it
  const std::vector<SQLColumn> columns = {{"loadorder", SQLColumn::Int, 8}};
  const std::string deletion = "drop table " + connection.GetTableName(table);
  // Stands before the try, because there is nothing to drop when it fails.
  CreateTable(connection, table, columns, true);
  try {
    auto loader = SQLTableLoader::New(connection, table, columns);
    loader->AddInt(1);
    loader->Finish();
  } catch (const Error&) {
    // The loader is already destroyed here, and so is its statement. The drop comes before the
    // rethrow so that the table does not stay behind.
    connection.Run(deletion);
    throw;
  }
  connection.Run(deletion);
}

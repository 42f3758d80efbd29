/*
 * Passes lines of text to MySQLConnection::Load, through a file that the server reads itself or
 * over the connection.
 */
#include "net/sql/mysql/mysql_table_loader.h"

#include "net/sql/load_file.h"

MySQLTableLoader::MySQLTableLoader(MySQLConnection& connection, std::string_view table, std::vector<SQLColumn> columns)
    : TextTableLoader(connection, table, std::move(columns), {.hasBackslashes = true, .lineEnd = "\n"}),
      connection(connection) {}

void MySQLTableLoader::Send(std::string_view lines, uint64_t numRows) {
  const std::string target =
      " into table " + table + " character set utf8mb4 (" + connection.GetColumnNames(columns) + ")";
  if (connection.GetServer().readsLoadFiles) {
    // The file must outlive the statement, as its destructor deletes it. Load gets no text here,
    // but still checks the number of rows.
    LoadFile file(connection.GetServer(), lines);
    connection.Load("load data infile " + file.GetQuotedPath() + target, "", numRows);
  } else {
    // The name 'rows' stands for no file: the handler of the connection ignores it and gives out
    // the lines.
    connection.Load("load data local infile 'rows'" + target, lines, numRows);
  }
}

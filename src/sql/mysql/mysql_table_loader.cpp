#include "sql/mysql/mysql_table_loader.h"

#include <charconv>

#include "foundation/charsets.h"
#include "sql/sql_times.h"

// The server starts to work when it has a block: small ones keep it busy while the next rows are made.
constexpr size_t sizeOfBlock = 4 << 20;

MySQLTableLoader::MySQLTableLoader(RunContext& ctx, MySQLConnection& connection, std::string_view table,
                                   std::vector<SQLColumn> itsColumns)
    : connection(connection), columns(std::move(itsColumns)) {
  statement = "load data local infile 'rows' into table " + connection.GetTableName(table) + " character set utf8mb4 (";
  for (const SQLColumn& column : columns) statement += QuoteName(ctx, SQLServerType::MySQL, column.name) + ", ";
  statement.replace(statement.size() - 2, 2, ")");
}

void MySQLTableLoader::EndValue() {
  if (++column < columns.size()) {
    rows += '\t';
    return;
  }
  rows += '\n';
  column = 0;
  numRows++;
  if (rows.size() >= sizeOfBlock) SendRows();
}

void MySQLTableLoader::SendRows() {
  connection.Load(statement, rows, numRows);
  rows.clear();
  numRows = 0;
}

void MySQLTableLoader::Finish() {
  if (numRows > 0) SendRows();
}

void MySQLTableLoader::AddInt(int64_t value) {
  char digits[24];
  rows.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
  EndValue();
}

void MySQLTableLoader::AddFloat(double value) {
  char digits[32];
  rows.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
  EndValue();
}

void MySQLTableLoader::AddTime(int64_t secondsSince1970) {
  rows += FormatSQLTime(secondsSince1970);
  EndValue();
}

void MySQLTableLoader::AddNull() {
  rows += "\\N";
  EndValue();
}

void MySQLTableLoader::AddText(std::string_view text) {
  for (int length = 0; length < columns[column].length && !text.empty(); length++) {
    std::string_view character = TakeCharacter(text);
    switch (character[0]) {
      case '\t':
        rows += "\\t";
        break;
      case '\n':
        rows += "\\n";
        break;
      case '\0':
        rows += "\\0";
        break;
      case '\\':
        rows += "\\\\";
        break;
      default:
        rows += character;
    }
  }
  EndValue();
}

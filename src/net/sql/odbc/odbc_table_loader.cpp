/*
 * Collects values in one array per column and sends them in blocks with a single prepared insert.
 * The first value prepares the statement and binds the arrays; after that each value is copied to
 * the place of its row, EndValue moves on to the next column, and a full block is sent at once.
 * Finish sends the rest, while the destructor only frees the statement.
 */
#include "net/sql/odbc/odbc_table_loader.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>

#include "base/charsets.h"
#include "base/errors.h"

constexpr size_t mostRowsOfBlock = 10'000, mostBytesOfBlock = 32 << 20;

// What a value can need: "-9223372036854775808", "-1.7976931348623157e+308", "2024-03-05 14:03:09", or characters of 16
// bits, of which some texts need two for one.
static size_t GetSize(const SQLColumn& column) {
  return column.type == SQLColumn::Text ? 4 * static_cast<size_t>(std::max(1, column.length)) : 24;
}

OdbcTableLoader::OdbcTableLoader(OdbcSQLConnection& itsConnection, std::string_view table,
                                 std::vector<SQLColumn> itsColumns)
    : connection(itsConnection.GetOdbc()), columns(std::move(itsColumns)), values(columns.size()) {
  std::string places;
  size_t rowSize = 0;
  for (const SQLColumn& column : columns) {
    places += places.empty() ? "?" : ", ?";
    rowSize += GetSize(column) + sizeof(SQLLEN);
  }
  query = "insert into " + itsConnection.GetTableName(table) + " (" + itsConnection.GetColumnNames(columns) +
          ") values (" + places + ")";
  // With one text column of 4000 characters and a SQLLEN of 8 bytes, a row takes 16008 bytes, so
  // 33554432 / 16008 gives 2096 rows. A row above 32 MiB still gets a block of 1.
  numRowsOfBlock = std::clamp<size_t>(mostBytesOfBlock / rowSize, 1, mostRowsOfBlock);
}

OdbcTableLoader::~OdbcTableLoader() {
  if (statement) SQLFreeHandle(SQL_HANDLE_STMT, statement);
}

void OdbcTableLoader::Check(SQLRETURN result) const {
  if (!SQL_SUCCEEDED(result)) connection.RaiseReason(statement, query);
}

void OdbcTableLoader::Prepare() {
  statement = connection.NewStatement();
  Check(SQLPrepare(statement, reinterpret_cast<SQLCHAR*>(query.data()), SQL_NTS));
  for (size_t i = 0; i < columns.size(); i++) Bind(i);
}

void OdbcTableLoader::Bind(size_t i) {
  Values& its = values[i];
  its.size = GetSize(columns[i]);
  // The driver keeps these addresses and reads them at SQLExecute, so neither vector may be
  // resized after binding.
  its.space.resize(its.size * numRowsOfBlock);
  its.lengths.resize(numRowsOfBlock);
  struct Form {
    SQLSMALLINT given, stored;
    SQLULEN size;
  };
  // In the order of SQLColumn::Type, which is the index.
  const Form forms[] = {{SQL_C_CHAR, SQL_BIGINT, 19},
                        {SQL_C_CHAR, SQL_DOUBLE, 15},
                        {SQL_C_CHAR, SQL_TYPE_TIMESTAMP, 19},
                        {SQL_C_WCHAR, SQL_WVARCHAR, its.size / 2}};
  const Form& form = forms[columns[i].type];
  Check(SQLBindParameter(statement, static_cast<SQLUSMALLINT>(i + 1), SQL_PARAM_INPUT, form.given, form.stored,
                         form.size, 0, its.space.data(), static_cast<SQLLEN>(its.size), its.lengths.data()));
}

void OdbcTableLoader::SendRows() {
  SQLULEN numProcessed = 0;
  // Rows that the driver never reached stay SQL_PARAM_UNUSED and count as not taken. SQLExecute
  // can succeed with info although single rows failed, hence the look at each.
  std::vector<SQLUSMALLINT> outcomes(numRows, SQL_PARAM_UNUSED);
  // The last block can be shorter and the other two attributes point to locals, so all three are
  // set before each execution.
  SQLSetStmtAttr(statement, SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<SQLPOINTER>(numRows), 0);
  SQLSetStmtAttr(statement, SQL_ATTR_PARAM_STATUS_PTR, outcomes.data(), 0);
  SQLSetStmtAttr(statement, SQL_ATTR_PARAMS_PROCESSED_PTR, &numProcessed, 0);
  Check(SQLExecute(statement));
  const bool allTaken = std::ranges::all_of(outcomes, [](SQLUSMALLINT outcome) {
    return outcome == SQL_PARAM_SUCCESS || outcome == SQL_PARAM_SUCCESS_WITH_INFO;
  });
  if (numProcessed != numRows || !allTaken) connection.RaiseReason(statement, query);
  numRows = 0;
}

void OdbcTableLoader::Finish() {
  if (numRows > 0) SendRows();
}

void OdbcTableLoader::EndValue(SQLLEN length) {
  values[column].lengths[numRows] = length;
  if (++column < columns.size()) return;
  column = 0;
  if (++numRows == numRowsOfBlock) SendRows();
}

void OdbcTableLoader::AddValue(std::string_view bytes) {
  if (!statement) Prepare();
  Values& its = values[column];
  // The recorded length is that of bytes, so they must fit into its.size; AddText cuts its text
  // for that.
  bytes.copy(&its.space[numRows * its.size], its.size);
  EndValue(static_cast<SQLLEN>(bytes.size()));
}

void OdbcTableLoader::AddNull() {
  if (!statement) Prepare();
  EndValue(SQL_NULL_DATA);
}

void OdbcTableLoader::AddText(std::string_view text) {
  std::string characters;
  for (int length = 0; length < columns[column].length && !text.empty(); length++) characters += TakeCharacter(text);
  const std::u16string wide = ConvertUTF8ToUCS2(characters);
  AddValue({reinterpret_cast<const char*>(wide.data()), 2 * wide.size()});
}

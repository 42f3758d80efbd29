/*
 * Holds one ODBC connection with at most one statement. The constructor connects or throws; Run
 * executes a query and describes its columns, after which FetchRow moves from row to row and
 * ReadValue gets single values of the current row. Each Run frees the statement before it, and the
 * rows of that query with it. Failures while connecting, fetching or reading text are thrown as
 * ConnectionLost, while a failed query is raised as a message.
 */
#include "logsource/odbc/odbc_connection.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>

#include "foundation/errors.h"

// The functions take texts that they do not change.
static SQLCHAR* Text(const std::string& text) {
  return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.c_str()));
}

static bool IsDigits(const std::string& text) {
  return !text.empty() && text.find_first_not_of("0123456789") == std::string::npos;
}

OdbcConnection::OdbcConnection(RunContext& ctx, const Server& server) : ctx(ctx) {
  SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
  // ODBC wants the version to be set before a connection is allocated from the environment.
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  SQLRETURN result = Connect(server);
  if (SQL_SUCCEEDED(result) && !server.database.empty()) {
    result = SQLSetConnectAttr(connection, SQL_ATTR_CURRENT_CATALOG, Text(server.database), SQL_NTS);
  }
  if (SQL_SUCCEEDED(result)) return;
  // The reason is stored with the connection handle, so it must be read before Close frees that.
  const std::string reason = GetReason(SQL_HANDLE_DBC, connection);
  // The destructor does not run for an object whose constructor throws.
  Close();
  throw ConnectionLost(GetMessageText(ctx, "$lang_messages.ERROR_ODBC_CONNECTION", {server.dataSource, reason}));
}

// MariaDB's driver waits for ever, unless it is told not to in a connection text. Other drivers leave out what they do
// not know. A "}" has no form there that all of them understand.
SQLRETURN OdbcConnection::Connect(const Server& server) {
  const std::string account = "UID={" + server.username + "};PWD={" + server.password + "}";
  // Two braces are the ones added above. A password such as "a}b" makes it three, and then
  // SQLConnect takes the texts separately, without any quoting but also without the time limits.
  if (std::ranges::count(account, '}') > 2) {
    return SQLConnect(connection, Text(server.dataSource), SQL_NTS, Text(server.username), SQL_NTS,
                      Text(server.password), SQL_NTS);
  }
  const std::string text = "DSN=" + server.dataSource + ";" + account + ";CONN_TIMEOUT=60;READ_TIMEOUT=600";
  return SQLDriverConnect(connection, nullptr, Text(text), SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
}

OdbcConnection::~OdbcConnection() {
  Close();
}

void OdbcConnection::Close() {
  // Handles are freed from the inside out: the statement, the connection, then the environment. A
  // connection has to be disconnected before it can be freed. There is no statement before the
  // first Run.
  if (statement) SQLFreeHandle(SQL_HANDLE_STMT, statement);
  SQLDisconnect(connection);
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

std::string OdbcConnection::GetReason(SQLSMALLINT kind, SQLHANDLE handle) const {
  // A state has five characters and a null at the end. Both texts start empty, so without a record
  // the reason is empty.
  SQLCHAR state[6] = "", text[SQL_MAX_MESSAGE_LENGTH] = "";
  SQLINTEGER code = 0;
  SQLSMALLINT length = 0;
  SQLGetDiagRec(kind, handle, 1, state, &code, text, sizeof text, &length);
  return reinterpret_cast<const char*>(text);
}

void OdbcConnection::Run(const std::string& query, const std::string& value) {
  if (statement) SQLFreeHandle(SQL_HANDLE_STMT, statement);
  SQLAllocHandle(SQL_HANDLE_STMT, connection, &statement);
  SQLRETURN result = SQLPrepare(statement, Text(query), SQL_NTS);
  SQLSMALLINT places = 0, columnCount = 0;
  if (SQL_SUCCEEDED(result)) result = SQLNumParams(statement, &places);
  hasPlaceForValue = places > 0;
  if (hasPlaceForValue) {
    // The driver keeps only the address of a bound text and reads it in SQLExecute, so the value
    // is copied to a member that is not changed in between.
    boundValue = value;
    // A value of digits alone, such as "1042", is declared a whole number, while "10.5" and an
    // empty value are sent as text. The size for an empty value is 1 instead of 0.
    SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_CHAR, IsDigits(value) ? SQL_BIGINT : SQL_VARCHAR,
                     std::max<size_t>(1, value.size()), 0, Text(boundValue), 0, nullptr);
  }
  if (SQL_SUCCEEDED(result)) result = SQLExecute(statement);
  if (SQL_SUCCEEDED(result)) result = SQLNumResultCols(statement, &columnCount);
  // An update or deletion that finds no rows gives SQL_NO_DATA, which is no failure.
  if (!SQL_SUCCEEDED(result) && result != SQL_NO_DATA) {
    RaiseMessage(ctx, "$lang_messages.ERROR_ODBC_QUERY", {GetReason(SQL_HANDLE_STMT, statement)});
  }
  columns.clear();
  // ODBC counts columns from 1, the vector and ReadValue from 0.
  for (SQLUSMALLINT number = 1; number <= columnCount; number++) {
    SQLCHAR name[256] = "";
    SQLSMALLINT length = 0, type = 0, digits = 0, mayBeNull = 0;
    SQLULEN size = 0;
    SQLDescribeCol(statement, number, name, sizeof name, &length, &type, &size, &digits, &mayBeNull);
    columns.push_back(
        {reinterpret_cast<const char*>(name), type == SQL_TYPE_TIMESTAMP || type == SQL_TIMESTAMP, type == SQL_BIT});
  }
}

bool OdbcConnection::FetchRow() {
  // A statement without columns has no rows, and SQLFetch would report an error for it.
  if (columns.empty()) return false;
  SQLRETURN result = SQLFetch(statement);
  if (result == SQL_NO_DATA) return false;
  if (!SQL_SUCCEEDED(result)) throw ConnectionLost(GetReason(SQL_HANDLE_STMT, statement));
  return true;
}

// A NULL of the database gives no value, which differs from an empty text. Read a column once for
// each row, because the driver does not start again at its beginning.
std::optional<std::string> OdbcConnection::ReadValue(size_t column) {
  const auto number = static_cast<SQLUSMALLINT>(column + 1);
  std::string value;
  char piece[4096];
  SQLLEN length = 0;
  if (columns[column].isBit) {  // whose text would be a control character
    SQLGetData(statement, number, SQL_C_BIT, piece, sizeof piece, &length);
    // The byte is a number, so this gives "0" or "1".
    return length == SQL_NULL_DATA ? std::nullopt : std::optional(std::to_string(piece[0]));
  }
  // A long text comes in pieces of up to 4095 characters and a null. The driver returns
  // SQL_SUCCESS_WITH_INFO while more is left and SQL_SUCCESS with the last piece. A text of 5000
  // single-byte characters takes two turns, with 4095 and 905.
  for (;;) {
    SQLRETURN result = SQLGetData(statement, number, SQL_C_CHAR, piece, sizeof piece, &length);
    if (result == SQL_NO_DATA) return value;
    if (!SQL_SUCCEEDED(result)) throw ConnectionLost(GetReason(SQL_HANDLE_STMT, statement));
    if (length == SQL_NULL_DATA) return {};
    value += piece;
    if (result == SQL_SUCCESS) return value;
  }
}

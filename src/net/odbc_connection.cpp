#include "net/odbc_connection.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>

#include "base/errors.h"
#include "base/sstring.h"

// The functions take texts that they do not change.
static SQLCHAR* Text(const std::string& text) {
  return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.c_str()));
}

static SQLPOINTER Number(uintptr_t number) {
  return reinterpret_cast<SQLPOINTER>(number);
}

bool OdbcConnection::Column::IsDateTime() const {
  return type == SQL_TYPE_TIMESTAMP || type == SQL_TIMESTAMP;
}

OdbcConnection::OdbcConnection(const Server& server) : dataSource(server.dataSource), timeout(server.timeout) {
  SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment);
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, Number(SQL_OV_ODBC3), 0);
  SQLAllocHandle(SQL_HANDLE_DBC, environment, &connection);
  SQLRETURN result = Connect(server);
  if (SQL_SUCCEEDED(result) && !server.database.empty()) {
    result = SQLSetConnectAttr(connection, SQL_ATTR_CURRENT_CATALOG, Text(server.database), SQL_NTS);
  }
  if (SQL_SUCCEEDED(result)) return;
  const std::string reason = GetReason(SQL_HANDLE_DBC, connection).text;
  Close();
  throw ConnectionLost("$lang_messages.ERROR_SQL_NO_CONNECTION", {dataSource, reason});
}

// MariaDB's driver waits for ever, unless it is told not to in a connection text. Other drivers leave out what they do
// not know. A "}" has no form there that all of them understand.
SQLRETURN OdbcConnection::Connect(const Server& server) {
  const unsigned longestGreeting = std::min(timeout, 60u);
  SQLSetConnectAttr(connection, SQL_ATTR_LOGIN_TIMEOUT, Number(longestGreeting), 0);
  const std::string account = "UID={" + server.username + "};PWD={" + server.password + "}";
  if (std::ranges::count(account, '}') > 2) {
    return SQLConnect(connection, Text(server.dataSource), SQL_NTS, Text(server.username), SQL_NTS,
                      Text(server.password), SQL_NTS);
  }
  const std::string text = "DSN=" + server.dataSource + ";" + account +
                           ";CONN_TIMEOUT=" + std::to_string(longestGreeting) +
                           ";READ_TIMEOUT=" + std::to_string(timeout);
  return SQLDriverConnect(connection, nullptr, Text(text), SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
}

OdbcConnection::~OdbcConnection() {
  Close();
}

void OdbcConnection::Close() {
  EndQuery();
  SQLEndTran(SQL_HANDLE_DBC, connection, SQL_ROLLBACK);  // what an error has left open would keep it from closing
  SQLDisconnect(connection);
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
}

OdbcConnection::Reason OdbcConnection::GetReason(SQLSMALLINT kind, SQLHANDLE handle) {
  SQLCHAR state[6] = "", text[SQL_MAX_MESSAGE_LENGTH] = "";
  SQLINTEGER code = 0;
  SQLSMALLINT length = 0;
  SQLGetDiagRec(kind, handle, 1, state, &code, text, sizeof text, &length);
  return {reinterpret_cast<const char*>(state), reinterpret_cast<const char*>(text)};
}

void OdbcConnection::RaiseLost(const Reason& reason) const {
  throw ConnectionLost("$lang_messages.ERROR_SQL_CONNECTION_LOST", {dataSource, reason.text});
}

void OdbcConnection::RaiseReason(SQLHANDLE failed, std::string_view text) const {
  const Reason reason = GetReason(SQL_HANDLE_STMT, failed);
  SQLUINTEGER isDead = SQL_CD_FALSE;
  SQLGetConnectAttr(connection, SQL_ATTR_CONNECTION_DEAD, &isDead, 0, nullptr);
  if (isDead == SQL_CD_TRUE || reason.state.starts_with("08") || reason.state.starts_with("HYT")) RaiseLost(reason);
  throw SQLStatementError(dataSource, reason.text, text);
}

void OdbcConnection::CheckConnection(SQLRETURN result) const {
  if (!SQL_SUCCEEDED(result)) RaiseLost(GetReason(SQL_HANDLE_DBC, connection));
}

SQLHANDLE OdbcConnection::NewStatement() {
  SQLHANDLE made = nullptr;
  CheckConnection(SQLAllocHandle(SQL_HANDLE_STMT, connection, &made));
  SQLSetStmtAttr(made, SQL_ATTR_QUERY_TIMEOUT, Number(timeout), 0);
  return made;
}

void OdbcConnection::BeginTransaction() {
  CheckConnection(SQLSetConnectAttr(connection, SQL_ATTR_AUTOCOMMIT, Number(SQL_AUTOCOMMIT_OFF), 0));
}

void OdbcConnection::Commit() {
  CheckConnection(SQLEndTran(SQL_HANDLE_DBC, connection, SQL_COMMIT));
  CheckConnection(SQLSetConnectAttr(connection, SQL_ATTR_AUTOCOMMIT, Number(SQL_AUTOCOMMIT_ON), 0));
}

void OdbcConnection::EndQuery() {
  if (statement) SQLFreeHandle(SQL_HANDLE_STMT, statement);
  statement = nullptr;
  columns.clear();
}

void OdbcConnection::StartQuery(const std::string& text) {
  EndQuery();
  query = text;
  statement = NewStatement();
}

void OdbcConnection::Run(const std::string& text) {
  StartQuery(text);
  FinishQuery(SQLExecDirect(statement, Text(text), SQL_NTS));
}

void OdbcConnection::Run(const std::string& text, const std::string& value) {
  StartQuery(text);
  SQLRETURN result = SQLPrepare(statement, Text(text), SQL_NTS);
  SQLSMALLINT places = 0;
  if (SQL_SUCCEEDED(result)) result = SQLNumParams(statement, &places);
  hasPlaceForValue = places > 0;
  if (hasPlaceForValue) {
    boundValue = value;
    const SQLSMALLINT type = !value.empty() && IsAllDigits(value) ? SQL_BIGINT : SQL_VARCHAR;
    SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_CHAR, type, std::max<size_t>(1, value.size()), 0,
                     Text(boundValue), 0, nullptr);
  }
  if (SQL_SUCCEEDED(result)) result = SQLExecute(statement);
  FinishQuery(result);
}

void OdbcConnection::FinishQuery(SQLRETURN result) {
  SQLSMALLINT columnCount = 0;
  if (SQL_SUCCEEDED(result)) result = SQLNumResultCols(statement, &columnCount);
  if (!SQL_SUCCEEDED(result) && result != SQL_NO_DATA) RaiseReason(statement, query);
  for (SQLUSMALLINT number = 1; number <= columnCount; number++) {
    SQLCHAR name[256] = "";
    SQLSMALLINT length = 0, type = 0, digits = 0, mayBeNull = 0;
    SQLULEN size = 0;
    SQLDescribeCol(statement, number, name, sizeof name, &length, &type, &size, &digits, &mayBeNull);
    columns.push_back({reinterpret_cast<const char*>(name), type, digits});
  }
}

uint64_t OdbcConnection::GetNumChangedRows() const {
  SQLLEN count = 0;
  SQLRowCount(statement, &count);
  return std::max<SQLLEN>(0, count);
}

bool OdbcConnection::FetchRow() {
  if (columns.empty()) return false;
  SQLRETURN result = SQLFetch(statement);
  if (result == SQL_NO_DATA) return false;
  if (!SQL_SUCCEEDED(result)) RaiseLost(GetReason(SQL_HANDLE_STMT, statement));
  return true;
}

std::optional<std::string> OdbcConnection::ReadValue(size_t column) {
  const auto number = static_cast<SQLUSMALLINT>(column + 1);
  std::string value;
  char piece[4096];
  SQLLEN length = 0;
  if (columns[column].type == SQL_BIT) {  // whose text would be a control character
    SQLGetData(statement, number, SQL_C_BIT, piece, sizeof piece, &length);
    return length == SQL_NULL_DATA ? std::nullopt : std::optional(std::to_string(piece[0]));
  }
  for (;;) {
    SQLRETURN result = SQLGetData(statement, number, SQL_C_CHAR, piece, sizeof piece, &length);
    if (result == SQL_NO_DATA) return value;
    if (!SQL_SUCCEEDED(result)) RaiseLost(GetReason(SQL_HANDLE_STMT, statement));
    if (length == SQL_NULL_DATA) return {};
    value.append(piece, length >= 0 && length < static_cast<SQLLEN>(sizeof piece) ? length : sizeof piece - 1);
    if (result == SQL_SUCCESS) return value;
  }
}

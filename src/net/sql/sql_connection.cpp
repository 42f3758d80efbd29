/*
 * Holds what the connections to all kinds of servers share: choosing the class for a server,
 * turning the texts of a result into numbers and times, and finding tables by the profile's names
 * for them. The differences between servers are settled here by server.type, and everything
 * reaches the server through the virtual Run, Query and BeginTransaction.
 */
#include "net/sql/sql_connection.h"

#include <charconv>

#include "config/config_node.h"
#include "net/sql/mysql/mysql_connection.h"
#include "net/sql/odbc/odbc_sql_connection.h"
#include "net/sql/sql_times.h"

// What stands before the first character that belongs to no number; 0 when that is nothing.
template <class Number>
static Number ParseNumber(std::string_view text) {
  // This 0 also remains when the number is too large for its type, because from_chars then leaves
  // it alone. As an integer "12.50" gives 12, and the empty text of a null gives 0.
  Number number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

int64_t SQLQueryResult::GetInt(size_t column) const {
  return ParseNumber<int64_t>(GetText(column));
}

double SQLQueryResult::GetFloat(size_t column) const {
  return ParseNumber<double>(GetText(column));
}

int64_t SQLQueryResult::GetTime(size_t column) const {
  return ParseSQLTime(GetText(column));
}

std::unique_ptr<SQLConnection> SQLConnection::Connect(const SQLServer& server, Mode mode) {
  if (server.type == SQLServerType::MySQL) return std::make_unique<MySQLConnection>(server, mode);
  return std::make_unique<OdbcSQLConnection>(server, mode);
}

void SQLConnection::BeginReading() {
  if (server.type == SQLServerType::MySQL) return static_cast<void>(Run("start transaction read only"));
  BeginTransaction();  // MS SQL knows none that only reads
  // Oracle accepts this only as the first statement of a transaction, so nothing may run between
  // BeginTransaction and here.
  if (server.type == SQLServerType::Oracle) Run("set transaction read only");
}

std::string SQLConnection::GetTableName(std::string_view name) const {
  return server.QuoteName(server.GetFullTableName(name));
}

std::string SQLConnection::GetColumnNames(const std::vector<SQLColumn>& columns) const {
  std::string names;
  for (const SQLColumn& column : columns) {
    names += (names.empty() ? "" : ", ") + server.QuoteName(column.name);
  }
  return names;
}

static const char* GetTablesQuery(SQLServerType type) {
  switch (type) {
    case SQLServerType::MSSQL:
      return "select table_name from information_schema.tables";
    case SQLServerType::Oracle:
      // The other two queries list views along with tables, so Oracle's views are added to match.
      return "select table_name from user_tables union all select view_name from user_views";
    default:
      return "show tables";
  }
}

std::set<std::string> SQLConnection::ListTables() {
  std::set<std::string> names;
  // Everything is compared in small letters, since Oracle reports names that were made without
  // quotes in capitals.
  const std::string prefix = ToLowerASCII(server.tablePrefix), suffix = ToLowerASCII(server.tableSuffix);
  auto tables = Query(GetTablesQuery(server.type));
  while (tables->FetchNextRow()) {
    const std::string name = ToLowerASCII(tables->GetText(0));
    // The size is tested first so that prefix and suffix cannot overlap: with "p_" and "_s", the
    // table "p_s" would pass both other tests. "p_hits_s" has 8 characters, more than 4, and gives
    // "hits".
    if (name.size() <= prefix.size() + suffix.size() || !name.starts_with(prefix) || !name.ends_with(suffix)) continue;
    names.insert(name.substr(prefix.size(), name.size() - prefix.size() - suffix.size()));
  }
  return names;
}

bool SQLConnection::TableExists(std::string_view name) {
  return ListTables().contains(ToLowerASCII(name));
}

// MySQL itself also waits for a table that somebody is just making, such as a run that was killed.
void SQLConnection::DropTableIfExists(std::string_view name) {
  // For the other servers, the result that lists the tables is already destroyed when the drop
  // runs, as a connection has only one result at a time.
  if (server.type == SQLServerType::MySQL) {
    Run("drop table if exists " + GetTableName(name));
  } else if (TableExists(name)) {
    Run("drop table " + GetTableName(name));
  }
}

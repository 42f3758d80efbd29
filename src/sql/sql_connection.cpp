/*
 * Reads query results as numbers and times, and translates between the short table names that
 * callers use and the full ones on the server. ListTables strips the server's prefix and suffix,
 * and TableExists searches its result; DropTableIfExists goes the other way, through GetTableName.
 */
#include "sql/sql_connection.h"

#include <charconv>

#include "sql/mysql/mysql_connection.h"
#include "sql/sql_times.h"

// What stands before the first character that belongs to no number; 0 when that is nothing.
template <class Number>
static Number ParseNumber(std::string_view text) {
  // Stays 0 also when the value does not fit, as from_chars then leaves it alone: "12ab" gives 12,
  // "+5" gives 0.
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

std::unique_ptr<SQLConnection> SQLConnection::Connect(RunContext& ctx, const SQLServer& server, Mode mode) {
  if (server.type == SQLServerType::MySQL) return std::make_unique<MySQLConnection>(ctx, server, mode);
  RaiseInternalError(ctx);
}

std::string SQLConnection::GetTableName(std::string_view name) const {
  return QuoteName(ctx, server.type, server.GetFullTableName(name));
}

std::set<std::string> SQLConnection::ListTables() {
  std::set<std::string> names;
  auto tables = Query("show tables");
  while (tables->FetchNextRow()) {
    std::string_view name = tables->GetText(0);
    // Also keeps the two cuts below from overlapping: with "log_" and "_x", the name "log_x" would
    // pass both tests, but has 5 characters and not more than 6.
    if (name.size() <= server.tablePrefix.size() + server.tableSuffix.size()) continue;
    if (!name.starts_with(server.tablePrefix) || !name.ends_with(server.tableSuffix)) continue;
    name.remove_prefix(server.tablePrefix.size());
    name.remove_suffix(server.tableSuffix.size());
    names.emplace(name);
  }
  return names;
}

bool SQLConnection::TableExists(std::string_view name) {
  return ListTables().contains(std::string(name));
}

void SQLConnection::DropTableIfExists(std::string_view name) {
  Run("drop table if exists " + GetTableName(name));
}

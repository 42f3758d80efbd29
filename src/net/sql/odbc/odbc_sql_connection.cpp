/*
 * Runs statements over ODBC and hands out their rows. Query runs the statement first and then
 * builds an OdbcResult, which takes its width from the columns that the connection knows by then.
 * The result fetches through the same OdbcConnection and ends the query there when it is
 * destroyed, so it must be gone before the connection is, and before the next statement runs.
 */
#include "net/sql/odbc/odbc_sql_connection.h"

#include <sqlext.h>

#include "base/debug_output.h"
#include "base/errors.h"

namespace {

class OdbcResult : public SQLQueryResult {
 public:
  OdbcResult(OdbcConnection& connection, std::string_view server, std::string_view statement)
      : connection(connection), server(server), statement(statement), row(connection.GetColumns().size()) {}
  ~OdbcResult() override { connection.EndQuery(); }

  size_t GetNumColumns() const override { return row.size(); }
  std::string GetColumnName(size_t column) const override { return connection.GetColumns()[column].name; }
  SQLColumn::Type GetColumnType(size_t column) const override {
    const OdbcConnection::Column& its = connection.GetColumns()[column];
    switch (its.type) {
      case SQL_BIT:
      case SQL_TINYINT:
      case SQL_SMALLINT:
      case SQL_INTEGER:
      case SQL_BIGINT:
        return SQLColumn::Int;
      case SQL_DECIMAL:
      case SQL_NUMERIC:
        // DECIMAL(12,0) counts as Int, DECIMAL(12,2) as Float.
        return its.digits == 0 ? SQLColumn::Int : SQLColumn::Float;  // as sums are
      case SQL_FLOAT:
      case SQL_REAL:
      case SQL_DOUBLE:
        return SQLColumn::Float;
      default:
        return its.IsDateTime() ? SQLColumn::Time : SQLColumn::Text;
    }
  }
  bool FetchNextRow() override {
    if (!connection.FetchRow()) return false;
    // The whole row is copied here, so the getters work in any order and repeatedly. The next
    // fetch overwrites the cells that the views from GetText point into.
    for (size_t column = 0; column < row.size(); column++) row[column] = connection.ReadValue(column);
    return true;
  }
  bool IsNull(size_t column) const override { return !GetCell(column); }
  std::string_view GetText(size_t column) const override {
    const std::optional<std::string>& cell = GetCell(column);
    return cell ? std::string_view(*cell) : std::string_view();
  }

 private:
  // Something else than the server may answer in its place.
  const std::optional<std::string>& GetCell(size_t column) const {
    if (column < row.size()) return row[column];
    throw SQLStatementError(server, "Its answer lacks columns.", statement);
  }

  OdbcConnection& connection;
  const std::string server;
  const std::string statement;
  std::vector<std::optional<std::string>> row;
};

}  // namespace

OdbcSQLConnection::OdbcSQLConnection(const SQLServer& server, Mode mode)
    : SQLConnection(server),
      connection({.dataSource = server.dataSource,
                  .username = server.username,
                  .password = server.password,
                  .timeout = server.timeout}) {
  if (server.type != SQLServerType::MSSQL) return;  // in Oracle each user has a database, and quotes are for names
  SelectDatabase(mode);
  try {
    // QuoteName puts names in double quotes, which MS SQL takes for names only with this setting;
    // without it they enclose texts.
    Run("SET QUOTED_IDENTIFIER ON");
  } catch (const SQLStatementError&) {  // a server that knows no other meaning of quotes
  }
}

void OdbcSQLConnection::SelectDatabase(Mode mode) {
  const std::string name = server.QuoteName(server.database);
  try {
    Run("use " + name);
  } catch (const SQLStatementError&) {
    // Every refused "use" lands here, whatever its reason. With CreateDatabase the caller then
    // sees what the server says to the creation instead.
    if (mode == ExistingDatabase) throw;
    Run("create database " + name);
    Run("use " + name);
  }
}

uint64_t OdbcSQLConnection::Run(std::string_view statement) {
  DebugLine(Debug::Statements, "Running SQL query [conn=", this, "]: ", statement);
  connection.Run(std::string(statement));
  return connection.GetNumChangedRows();
}

std::unique_ptr<SQLQueryResult> OdbcSQLConnection::Query(std::string_view statement) {
  Run(statement);
  // A statement without columns, such as an insert, has no rows to fetch, so callers must be ready
  // for null.
  if (connection.GetColumns().empty()) return nullptr;
  return std::make_unique<OdbcResult>(connection, server.GetName(), statement);
}

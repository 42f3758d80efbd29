#pragma once

#include <sqltypes.h>

#include <optional>
#include <string>
#include <vector>

class RunContext;

// A connection to the database of another program by ODBC, with one query at a time.
class OdbcConnection {
 public:
  struct Server {
    std::string dataSource;  // as odbc.ini names it
    std::string database;    // empty: the one that odbc.ini names
    std::string username;
    std::string password;
  };
  struct Column {
    std::string name;
    bool isDateTime;
    bool isBit;
  };

  // Raises ConnectionLost with what the database says.
  OdbcConnection(RunContext& ctx, const Server& server);
  ~OdbcConnection();
  OdbcConnection(const OdbcConnection&) = delete;
  OdbcConnection& operator=(const OdbcConnection&) = delete;

  // The query may hold a "?", which stands for `value`. Raises when the database does not understand it.
  void Run(const std::string& query, const std::string& value);
  bool HasPlaceForValue() const { return hasPlaceForValue; }
  const std::vector<Column>& GetColumns() const { return columns; }

  // False after the last row. Raises ConnectionLost when there may be more.
  bool FetchRow();
  // The value of a column of the row, in order from 0; nothing where there is none (NULL).
  std::optional<std::string> ReadValue(size_t column);

 private:
  std::string GetReason(SQLSMALLINT kind, SQLHANDLE handle) const;
  SQLRETURN Connect(const Server& server);
  void Close();

  RunContext& ctx;
  SQLHANDLE environment = nullptr;
  SQLHANDLE connection = nullptr;
  SQLHANDLE statement = nullptr;
  std::vector<Column> columns;
  bool hasPlaceForValue = false;
  std::string boundValue;
};

#pragma once

#include <cstdint>
#include <sqltypes.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A connection to the database of another program by ODBC, with one query at a time. Errors name the data source and
// what it says: ConnectionLost, or SQLStatementError for what it refuses.
class OdbcConnection {
 public:
  struct Server {
    std::string dataSource;  // as odbc.ini names it
    std::string database;    // empty: the one that odbc.ini names
    std::string username;
    std::string password;
    unsigned timeout = 600;  // seconds that it may take to answer
  };
  struct Column {
    std::string name;
    SQLSMALLINT type;    // SQL_INTEGER, ...
    SQLSMALLINT digits;  // behind the point

    bool IsDateTime() const;
  };

  OdbcConnection(const Server& server);
  ~OdbcConnection();
  OdbcConnection(const OdbcConnection&) = delete;
  OdbcConnection& operator=(const OdbcConnection&) = delete;

  void Run(const std::string& query);
  // The query may hold a "?", which stands for `value`.
  void Run(const std::string& query, const std::string& value);
  bool HasPlaceForValue() const { return hasPlaceForValue; }
  const std::vector<Column>& GetColumns() const { return columns; }
  // How many rows a query has changed.
  uint64_t GetNumChangedRows() const;

  // False after the last row. Raises ConnectionLost when there may be more.
  bool FetchRow();
  // The value of a column of the row, in order from 0; nothing where there is none (NULL).
  std::optional<std::string> ReadValue(size_t column);
  // Forgets the rows that are left.
  void EndQuery();

  // Queries from here to Commit count all at once, or not at all when the connection ends before.
  void BeginTransaction();
  void Commit();

  // A statement of the caller's own, beside the query; the caller frees it.
  SQLHANDLE NewStatement();
  // Raises why a call for a statement has failed.
  [[noreturn]] void RaiseReason(SQLHANDLE failed, std::string_view query) const;

 private:
  struct Reason {
    std::string state;  // five letters that all databases share
    std::string text;
  };
  static Reason GetReason(SQLSMALLINT kind, SQLHANDLE handle);
  [[noreturn]] void RaiseLost(const Reason& reason) const;
  void CheckConnection(SQLRETURN result) const;
  SQLRETURN Connect(const Server& server);
  void Close();
  void StartQuery(const std::string& text);
  void FinishQuery(SQLRETURN result);

  const std::string dataSource;
  const unsigned timeout;
  SQLHANDLE environment = nullptr;
  SQLHANDLE connection = nullptr;
  SQLHANDLE statement = nullptr;
  std::string query;
  std::vector<Column> columns;
  bool hasPlaceForValue = false;
  std::string boundValue;
};

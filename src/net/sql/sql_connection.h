#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "net/sql/sql_column.h"
#include "net/sql/sql_server.h"

// The rows that a statement gives, one after the other, as they come from the server.
class SQLQueryResult {
 public:
  virtual ~SQLQueryResult() = default;

  virtual size_t GetNumColumns() const = 0;
  virtual std::string GetColumnName(size_t column) const = 0;
  virtual SQLColumn::Type GetColumnType(size_t column) const = 0;
  // False after the last row. Raises ConnectionLost when there may be more.
  virtual bool FetchNextRow() = 0;
  // The values of the present row. A null is 0, or an empty text.
  virtual bool IsNull(size_t column) const = 0;
  virtual std::string_view GetText(size_t column) const = 0;  // good until the next row
  int64_t GetInt(size_t column) const;
  double GetFloat(size_t column) const;
  int64_t GetTime(size_t column) const;  // of a date with time: seconds since 1970, by the same clock
};

// A connection to a database server, for one thread at a time, with one result at a time. All errors name the server
// and what it says, never a password; a statement stands in them only as the log shows it.
//
// Numbers and names made by this program are all that statements consist of. Texts of logs go through SQLTableLoader.
class SQLConnection {
 public:
  // With CreateDatabase the server's database is made when there is none.
  enum Mode { ExistingDatabase, CreateDatabase };
  static std::unique_ptr<SQLConnection> Connect(const SQLServer& server, Mode mode);
  virtual ~SQLConnection() = default;

  const SQLServer& GetServer() const { return server; }

  // Returns the number of rows that it changed. Raises SQLStatementError for what the server refuses, ConnectionLost
  // when it does not answer.
  virtual uint64_t Run(std::string_view statement) = 0;
  // Null when the statement gives no rows.
  virtual std::unique_ptr<SQLQueryResult> Query(std::string_view statement) = 0;

  // What runs from here to Commit counts all at once, or not at all when the connection ends before.
  virtual void BeginTransaction() = 0;
  virtual void Commit() = 0;
  // From here to the end of the connection nothing can be changed, as long as each statement passes IsQuestion.
  void BeginReading();

  // Names of tables are those of the profile's tables, without prefix, suffix and quotes; this gives them all.
  std::string GetTableName(std::string_view name) const;
  // As a list in a statement.
  std::string GetColumnNames(const std::vector<SQLColumn>& columns) const;
  bool TableExists(std::string_view name);
  void DropTableIfExists(std::string_view name);
  std::set<std::string> ListTables();

 protected:
  explicit SQLConnection(const SQLServer& server) : server(server) {}

  const SQLServer server;
};

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "net/sql/sql_connection.h"

// Brings rows into a table that exists, many at a time. They may count for others at any moment until Finish returns.
//
//   loader->AddInt(1); loader->AddText("/docs/"); ... for each column in its order, row after row; then
//   loader->Finish()
//
// Without Finish some of the rows may stay in the table.
class SQLTableLoader {
 public:
  static std::unique_ptr<SQLTableLoader> New(SQLConnection& connection, std::string_view table,
                                             std::vector<SQLColumn> columns);
  virtual ~SQLTableLoader() = default;

  void AddInt(int64_t value);
  void AddFloat(double value);
  void AddTime(int64_t secondsSince1970);
  virtual void AddText(std::string_view text) = 0;
  virtual void AddNull() = 0;

  // Raises unless the server has taken every row as it was given.
  virtual void Finish() = 0;

 protected:
  // A number or a time, as a text that every server reads.
  virtual void AddValue(std::string_view text) = 0;
};

// Raises unless the server lets us make a table, bring rows into it, and delete it.
void TryLoading(SQLConnection& connection);

#pragma once

#include "sql/mysql/mysql_connection.h"
#include "sql/sql_table_loader.h"

// Sends the rows as the lines of a file that "load data" reads.
class MySQLTableLoader : public SQLTableLoader {
 public:
  MySQLTableLoader(RunContext& ctx, MySQLConnection& connection, std::string_view table,
                   std::vector<SQLColumn> columns);

  void AddInt(int64_t value) override;
  void AddFloat(double value) override;
  void AddTime(int64_t secondsSince1970) override;
  void AddText(std::string_view text) override;
  void AddNull() override;
  void Finish() override;

 private:
  void EndValue();
  void SendRows();

  MySQLConnection& connection;
  const std::vector<SQLColumn> columns;
  std::string statement;
  std::string rows;  // that are not sent yet
  uint64_t numRows = 0;
  size_t column = 0;  // of the next value
};

#pragma once

#include "net/sql/mysql/mysql_connection.h"
#include "net/sql/text_table_loader.h"

// Sends the rows as a file that "load data" reads.
class MySQLTableLoader : public TextTableLoader {
 public:
  MySQLTableLoader(MySQLConnection& connection, std::string_view table, std::vector<SQLColumn> columns);

 private:
  void Send(std::string_view lines, uint64_t numRows) override;

  MySQLConnection& connection;
};

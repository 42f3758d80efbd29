#pragma once

#include "net/sql/text_table_loader.h"

// Has an MS SQL server read the rows from files in a directory that it shares with us.
class BulkInsertLoader : public TextTableLoader {
 public:
  BulkInsertLoader(SQLConnection& connection, std::string_view table, std::vector<SQLColumn> columns);

 private:
  void Send(std::string_view lines, uint64_t numRows) override;
};

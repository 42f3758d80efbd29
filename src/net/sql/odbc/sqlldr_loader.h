#pragma once

#include "net/sql/text_table_loader.h"

// Brings the rows to an Oracle server with its own program for that, sqlldr.
class SqlldrLoader : public TextTableLoader {
 public:
  SqlldrLoader(SQLConnection& connection, std::string_view table, std::vector<SQLColumn> columns);

 private:
  void Send(std::string_view lines, uint64_t numRows) override;

  std::string header;  // of the files that it reads
};

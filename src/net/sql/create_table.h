#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "net/sql/sql_column.h"

class SQLConnection;

struct SQLIndex {
  std::string name;  // gets prefix and suffix like the name of a table
  std::string column;
};

// Makes a table that does not exist yet, in the words of the server. The first column can be its key. Where a server
// cannot index a column with long texts, that goes without.
void CreateTable(SQLConnection& connection, std::string_view table, const std::vector<SQLColumn>& columns, bool hasKey,
                 const std::vector<SQLIndex>& indices = {});

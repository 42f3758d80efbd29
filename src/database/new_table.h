#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "tables/local_file_table.h"

struct NewColumn {
  std::string_view name;
  const char* type;                // "int64", "float", "database_itemnum", ...: see NewLocalFileTable
  std::string_view databaseField;  // whose items or values it holds; may be empty
};

// Makes a table; an older one of that name is gone.
std::unique_ptr<LocalFileTable> NewTable(RunContext& ctx, DatabaseFiles& files, std::string_view name,
                                         const std::vector<NewColumn>& columns);
// Opens a table for going on behind its first n rows; those that follow are cut off. Null when there is no table with
// as many rows.
std::unique_ptr<LocalFileTable> OpenToContinue(RunContext& ctx, DatabaseFiles& files, std::string_view name,
                                               rownum_t numRows);

#pragma once

#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "engine/tables/local_file_table.h"

bool HasRows(DatabaseFiles& files, std::string_view name, rownum_t numRows);
// Opens a table for going on behind its first n rows; those that follow are cut off. Null when there is no table with
// as many rows.
std::unique_ptr<LocalFileTable> OpenToContinue(DatabaseFiles& files, std::string_view name, rownum_t numRows);

// Reads rows in their order and gives them to the body in blocks. Between two of them a cancelled task ends.
using RowBlockBody = std::function<void(const char* rows, rownum_t first, size_t count)>;
void ForEachBlock(const LocalFileTable& table, RowRange rows, const RowBlockBody& body);

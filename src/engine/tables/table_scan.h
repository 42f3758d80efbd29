#pragma once

#include <functional>
#include <vector>

#include "engine/tables/local_file_table.h"
#include "engine/tables/row_condition.h"
#include "engine/tables/totals.h"

// What one filter lets through, and who adds it up.
struct FilteredTotals {
  const RowCondition* condition = nullptr;  // null: all rows
  std::vector<Totals*> totals;
};

// Reads these rows of a table once for all that is to be added up, on all processors.
void AddUpRows(LocalFileTable& table, const RowRanges& ranges, const std::vector<FilteredTotals>& parts);

// The numbers of the rows that meet the condition, in their order.
std::vector<rownum_t> FindRows(LocalFileTable& table, const RowRanges& ranges, const RowCondition* condition);

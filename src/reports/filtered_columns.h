#pragma once

#include <vector>

#include "engine/tables/local_file_table.h"
#include "reports/filter_condition.h"

class DatabaseFieldSet;

// Where a table has what conditions compare.
struct FilteredColumns {
  std::vector<const TableColumn*> ofField;  // by database field; null for fields that the table lacks
  const TableColumn* time = nullptr;        // in seconds since 1970; a table of totals has none
  const TableColumn* loadOrder = nullptr;   // the number of the entry, from 1; or of totals, how many entries there are
};

// In the main table, or in one of cross-references. The columns are those of the table, which must stay open.
FilteredColumns FindColumns(Table& table, const DatabaseFieldSet& fields);

// All rows of the main table with entries of this time are in these ranges.
RowRanges FindRangesOfTime(LocalFileTable& table, const FilteredColumns& columns, TimeRange time);

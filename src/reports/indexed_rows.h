#pragma once

#include <optional>
#include <vector>

#include "reports/filter_condition.h"
#include "reports/filtered_columns.h"

// All rows of the main table that meet one of the filters are in these ranges, which its indices give. Nothing when
// reading the whole table is faster. The filters are resolved.
std::optional<RowRanges> FindIndexedRows(LocalFileTable& mainTable, const FilteredColumns& columns,
                                         const std::vector<const FilterCondition*>& filters);

#pragma once

#include <vector>

#include "tables/table.h"

// Some rows of a table: ranges that ascend and do not touch each other.
using RowRanges = std::vector<RowRange>;

inline const RowRanges allRows = {RowRange()};

// The rows that are in both.
RowRanges Intersect(const RowRanges& a, const RowRanges& b);

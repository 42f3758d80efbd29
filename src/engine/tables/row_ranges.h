#pragma once

#include <vector>

#include "engine/tables/table.h"

// Some rows of a table: ranges that ascend and do not touch each other.
using RowRanges = std::vector<RowRange>;

inline const RowRanges allRows = {RowRange()};

// The rows that are in both.
RowRanges Intersect(const RowRanges& a, const RowRanges& b);
// The rows that are in one of them.
RowRanges Unite(const RowRanges& a, const RowRanges& b);

// Cuts them into parts of at most so many rows. What lies behind the last row of the table is left out.
std::vector<RowRange> CutIntoParts(const RowRanges& ranges, rownum_t rowCount, rownum_t mostRows);

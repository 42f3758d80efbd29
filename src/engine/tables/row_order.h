#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// A row of a report, before its texts are known.
struct RankedRow {
  double rank = 0;  // the number by which rows are ordered
  uint64_t row = 0;
};

struct RowOrder {
  bool largestFirst = true;
  bool textsDescend = false;  // of rows with the same rank
};

// The rows from place `first` up to the one before `end`, when all are ordered by rank and equal ones by their sort
// texts. The texts, which cost most, are asked for only where they matter.
std::vector<RankedRow> TakeRowsInOrder(std::vector<RankedRow> rows, RowOrder order, size_t first, size_t end,
                                       const std::function<std::string(uint64_t row)>& getSortText);

// Orders items as people expect it: numbers, numeric addresses and dates by value and before all else, the rest without
// regard to case. `label` is how people read the item.
std::string GetSortText(std::string_view item, std::string_view label);

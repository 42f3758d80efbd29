#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "engine/tables/table.h"

// The cells of some rows as numbers of one kind, for loops that work with either.

template <class Value>
inline constexpr Value nullCell = nullInt;
template <>
inline constexpr double nullCell<double> = nullFloat;

inline void GetCells(Table& table, std::span<const rownum_t> rows, colnum_t col, std::vector<int64_t>& cells) {
  cells.resize(rows.size());
  table.GetIntCells(rows, col, cells.data());
}

// Whole numbers become floats.
inline void GetCells(Table& table, std::span<const rownum_t> rows, colnum_t col, std::vector<double>& cells) {
  cells.resize(rows.size());
  if (table.GetColumnType(col) == tct_float) return table.GetFloatCells(rows, col, cells.data());
  std::vector<int64_t> numbers;
  GetCells(table, rows, col, numbers);
  std::ranges::transform(numbers, cells.begin(),
                         [](int64_t n) { return n == nullInt ? nullFloat : static_cast<double>(n); });
}

#pragma once

#include <cstddef>
#include <cstdint>

#include "engine/tables/table_cells.h"

// Some rows of a table, one after the other in memory. A query goes through a table block by block: the conditions of
// its filter choose rows of the block, and then its totals take what these rows hold, one column at a time.
struct RowBlock {
  static constexpr size_t mostRows = 1024;

  const char* rows;
  size_t rowSize;
  size_t count;    // of rows
  rownum_t first;  // its number in the table
};

// The chosen rows of a block, by their places in it, in their order.
struct ChosenRows {
  uint32_t places[RowBlock::mostRows];
  size_t count = 0;

  void ChooseAll(size_t rowCount) {
    count = rowCount;
    for (size_t i = 0; i < rowCount; i++) places[i] = static_cast<uint32_t>(i);
  }
  // Keeps the rows for which the function, which gets the number of the choice, is true.
  template <class IsKept>
  void Keep(IsKept isKept) {
    size_t kept = 0;
    for (size_t i = 0; i < count; i++) {
      places[kept] = places[i];
      kept += isKept(i) ? 1 : 0;
    }
    count = kept;
  }
};

template <class Cell, class Number>
void ReadColumnAs(const RowBlock& block, const TableColumn& column, const ChosenRows& chosen, Number* values) {
  for (size_t i = 0; i < chosen.count; i++) {
    Cell cell = ReadCell<Cell>(block.rows + chosen.places[i] * block.rowSize, column);
    constexpr bool mayBeNull = std::is_same_v<Cell, int32_t> && std::is_signed_v<Number>;
    values[i] = static_cast<Number>(mayBeNull && cell == nullInt32 ? nullInt : cell);
  }
}

// The cells of a column in the chosen rows. Item numbers are read as uint32_t, sums as int64_t or double.
template <class Number>
void ReadColumn(const RowBlock& block, const TableColumn& column, const ChosenRows& chosen, Number* values) {
  if (column.type == tct_float) return ReadColumnAs<double>(block, column, chosen, values);
  switch (column.integerBytes) {
    case 1:
      return ReadColumnAs<int8_t>(block, column, chosen, values);
    case 2:
      return ReadColumnAs<int16_t>(block, column, chosen, values);
    case 8:
      return ReadColumnAs<int64_t>(block, column, chosen, values);
    default:
      return ReadColumnAs<int32_t>(block, column, chosen, values);
  }
}

#pragma once

#include <cstring>

#include "engine/tables/table.h"

// Cells in the row of a file table, which is a packed record in the byte order of the machine. For inner loops over
// LocalFileTable::GetRows; all others ask the table.

// What a cell of four bytes holds in the place of nullInt. Those of one or two bytes have no null.
inline constexpr int32_t nullInt32 = 0x7FFFFFFF;

template <class Number>
Number ReadCell(const char* row, const TableColumn& column) {
  Number value;
  memcpy(&value, row + column.offset, sizeof value);
  return value;
}

template <class Number>
void WriteCell(char* row, const TableColumn& column, Number value) {
  memcpy(row + column.offset, &value, sizeof value);
}

// The number in a cell; of a set, that of its list.
inline int64_t ReadIntCell(const char* row, const TableColumn& column) {
  switch (column.integerBytes) {
    case 1:
      return ReadCell<int8_t>(row, column);
    case 2:
      return ReadCell<int16_t>(row, column);
    case 8:
      return ReadCell<int64_t>(row, column);
    default:
      int32_t value = ReadCell<int32_t>(row, column);
      return value == nullInt32 ? nullInt : value;
  }
}

// Bits that the column has no room for are lost. Where there is no null, it becomes 0.
inline void WriteIntCell(char* row, const TableColumn& column, int64_t value) {
  switch (column.integerBytes) {
    case 1:
      return WriteCell<int8_t>(row, column, value == nullInt ? 0 : value);
    case 2:
      return WriteCell<int16_t>(row, column, value == nullInt ? 0 : value);
    case 8:
      return WriteCell<int64_t>(row, column, value);
    default:
      return WriteCell<int32_t>(row, column, value == nullInt ? nullInt32 : value);
  }
}

#pragma once

#include <cstring>

#include "tables/table.h"

// Cells in the row of a file table, which is a packed record in the byte order of the machine. For inner loops over
// LocalFileTable::GetRows; all others ask the table.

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

// Of a set its list number.
inline int64_t ReadIntCell(const char* row, const TableColumn& column) {
  switch (column.integerBytes) {
    case 1:
      return ReadCell<int8_t>(row, column);
    case 2:
      return ReadCell<int16_t>(row, column);
    case 8:
      return ReadCell<int64_t>(row, column);
    default:
      return ReadCell<int32_t>(row, column);
  }
}

// Bits that the column has no room for are lost. One of one or two bytes has no null either: it gets 0.
inline void WriteIntCell(char* row, const TableColumn& column, int64_t value) {
  switch (column.integerBytes) {
    case 1:
      return WriteCell<int8_t>(row, column, value == nullInt ? 0 : value);
    case 2:
      return WriteCell<int16_t>(row, column, value == nullInt ? 0 : value);
    case 8:
      return WriteCell<int64_t>(row, column, value);
    default:
      return WriteCell<int32_t>(row, column, value);
  }
}

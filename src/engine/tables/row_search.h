#pragma once

#include "engine/tables/table.h"

// The number of the first row, of the given number of rows, that is not before what is looked for. The order of the
// rows must fit: `isBefore(row)` holds for all rows up to one of them, and for none behind it.
template <class IsBefore>
rownum_t FindFirstRow(rownum_t numRows, IsBefore isBefore) {
  rownum_t first = 0;
  while (first < numRows) {
    const rownum_t middle = first + (numRows - first) / 2;
    if (isBefore(middle)) {
      first = middle + 1;
    } else {
      numRows = middle;
    }
  }
  return first;
}

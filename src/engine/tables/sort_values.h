#pragma once

#include <memory>

#include "engine/items/integer_hash_map.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/table_cells.h"

// Turns the cells of a column into numbers that have the order in which the rows are wanted.
class SortValues {
 public:
  // Reads the whole column, and finds out about its items.
  SortValues(LocalFileTable& table, const SortKey& key);

  uint64_t Get(const char* row) const {
    uint64_t value = GetAscending(row);
    return ascending ? value : ~value;
  }

 private:
  // Numbers as bits that compare like them without a sign.
  static uint64_t Ascending(int64_t value) { return static_cast<uint64_t>(value) ^ (uint64_t{1} << 63); }
  static uint64_t Ascending(double value);

  uint64_t GetAscending(const char* row) const {
    if (column.type == tct_float) return Ascending(ReadCell<double>(row, column));
    int64_t cell = ReadIntCell(row, column);
    if (cell == nullInt) return UINT64_MAX;
    if (!valueOfCell) return Ascending(cell);
    return *valueOfCell->FindValue(static_cast<uint32_t>(cell));
  }

  void FindValues(LocalFileTable& table, colnum_t col, SortType type);

  const TableColumn& column;
  bool ascending;
  std::unique_ptr<IntegerHashMap<uint64_t>> valueOfCell;  // null when the cell itself is the value
};

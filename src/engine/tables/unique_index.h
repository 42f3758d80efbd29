#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/mapped_file.h"
#include "engine/items/multi_integer_hash_map.h"
#include "engine/tables/table.h"

// Finds the row of a table that has a value in one column. Nulls are not found.
class UniqueIndex {
 public:
  static constexpr rownum_t noRow = static_cast<rownum_t>(-1);

  // Reads the column. Raises when several rows have the same value.
  UniqueIndex(LocalFileTable& table, colnum_t col);
  // Uses a file that holds the row number + 1 of each value from 0 on, 0 for none, as 32-bit integers.
  UniqueIndex(std::unique_ptr<MappedFile> file, rownum_t numRows);

  rownum_t Lookup(int64_t value) const {
    rownum_t row = noRow;
    if (static_cast<uint64_t>(value) < rowOfValue.size()) {
      row = static_cast<rownum_t>(rowOfValue[value]) - 1;
    } else if (sparse) {
      row = LookupSparse(value);
    }
    return row < numRows ? row : noRow;  // the file may know rows that this table does not have yet
  }

  // What such a file holds; nothing when the values lie too far apart for one, or are negative.
  std::span<const int32_t> GetRowOfValue() const { return rowOfValue; }

 private:
  rownum_t LookupSparse(int64_t value) const;

  rownum_t numRows;
  std::span<const int32_t> rowOfValue;
  // One of these holds the index.
  std::unique_ptr<MappedFile> file;
  std::vector<int32_t> dense;
  std::unique_ptr<MultiIntegerHashMap> sparse;
};

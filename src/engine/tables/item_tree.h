#pragma once

#include <cstdint>
#include <cstring>

#include "engine/tables/local_file_table.h"

// The items above those of a field, read from the rows of its table of subitems (hierarchies.h), which must stay open.
class ItemTree {
 public:
  static constexpr uint32_t root = 1;

  ItemTree(const char* subitemRows, size_t numRows) : rows(subitemRows), numRows(numRows) {}
  explicit ItemTree(LocalFileTable& subitems) : ItemTree(subitems.GetRows(), subitems.GetNumRows()) {
    if (!HasPairs(subitems)) subitems.RaiseDamaged();
  }
  // Whether the table has the two columns of items, of four bytes each.
  static bool HasPairs(const LocalFileTable& table) {
    return table.GetNumColumns() == 2 && table.GetRowSize() == 2 * sizeof(uint32_t);
  }

  uint32_t GetLastItem() const { return root + static_cast<uint32_t>(numRows); }
  bool Contains(uint32_t item) const { return item <= root || item - root <= numRows; }
  // The item above any but the root. What has no item counts below the root, too. Also in damaged tables each item has
  // a smaller one above it, so that every way up ends.
  uint32_t GetItemAbove(uint32_t item) const {
    if (item <= root || !Contains(item)) return root;
    uint32_t above;
    memcpy(&above, rows + (item - root - 1) * 2 * sizeof above, sizeof above);
    return above >= root && above < item ? above : root;
  }
  // The number of items above it.
  size_t GetDepth(uint32_t item) const {
    size_t depth = 0;
    for (; item != root; item = GetItemAbove(item)) depth++;
    return depth;
  }

 private:
  const char* rows;
  size_t numRows;
};

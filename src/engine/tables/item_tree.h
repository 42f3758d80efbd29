#pragma once

#include <cstdint>
#include <cstring>

// The items above those of a field, read from the rows of its table of subitems (hierarchies.h), which must stay open.
class ItemTree {
 public:
  static constexpr uint32_t root = 1;

  explicit ItemTree(const char* subitemRows) : rows(subitemRows) {}

  // Of any item but the root. What has no item counts below the root, too.
  uint32_t GetItemAbove(uint32_t item) const {
    if (item <= root) return root;
    uint32_t above;
    memcpy(&above, rows + (item - root - 1) * 2 * sizeof above, sizeof above);
    return above;
  }
  // The number of items above it.
  size_t GetDepth(uint32_t item) const {
    size_t depth = 0;
    for (; item != root; item = GetItemAbove(item)) depth++;
    return depth;
  }

 private:
  const char* rows;
};

#pragma once

#include <cstdint>
#include <vector>

// The rows of a report on the items of one field, and for each stored item the row in which its entries count.
struct RowMap {
  std::vector<uint32_t> rowOfItem;  // from 1; 0 for none
  std::vector<uint32_t> itemOfRow;  // that of row 1 is the first
  uint32_t joinedItem = 0;          // counts in the row of another item that reads the same

  uint32_t GetRowCount() const { return static_cast<uint32_t>(itemOfRow.size()); }
};

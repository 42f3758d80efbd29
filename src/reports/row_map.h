#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "reports/field_items.h"
#include "reports/item_labels.h"

// The rows of a report on the items of one field, and for each stored item the row in which its entries count.
struct RowMap {
  std::vector<uint32_t> rowOfItem;  // from 1; 0 for none
  std::vector<uint32_t> itemOfRow;  // that of row 1 is the first

  uint32_t GetRowCount() const { return static_cast<uint32_t>(itemOfRow.size()); }
};

// A row for each item that lies `levels` levels below `top`, or ends higher up.
RowMap MapToItemsBelow(const FieldItems& items, uint32_t top, int levels);
// A row for each stored item below `top`, at whatever level.
RowMap MapToStoredItems(const FieldItems& items, uint32_t top);
// The stored items that people read with all of these words in them, whatever their case.
ItemSet FindItemsWithWords(const FieldItems& items, const ItemLabels& labels, std::string_view words);

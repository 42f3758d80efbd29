#pragma once

#include <cstdint>
#include <string_view>

#include "engine/tables/row_map.h"
#include "reports/field_items.h"
#include "reports/item_labels.h"

// A row for each item that lies `levels` levels below `top`, or ends higher up.
RowMap MapToItemsBelow(const FieldItems& items, uint32_t top, int levels);
// A row for each stored item below `top`, at whatever level.
RowMap MapToStoredItems(const FieldItems& items, uint32_t top);
// The stored items that people read with all of these words in them, whatever their case.
ItemSet FindItemsWithWords(const FieldItems& items, const ItemLabels& labels, std::string_view words);

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tables/item_set.h"

class ItemNums;

// The items of one database field with their places in its hierarchy, as filters and reports need them. Entries of the
// log have stored items, such as /docs/a.html; above these stand levels, such as /docs/, and above all the root, 1. No
// stored item is a level above another one, and each item has a higher number than the one above it.
class FieldItems {
 public:
  static constexpr uint32_t root = 1;

  // `above` has the item above each item, by their numbers. It is empty when all items stand right below the root.
  FieldItems(ItemNums& items, std::vector<uint32_t> above);

  uint32_t GetHighest() const { return highest; }
  bool HasLevels() const { return !above.empty(); }
  uint32_t GetAbove(uint32_t item) const { return !above.empty() ? above[item] : item == root ? 0 : root; }
  // Whether the item is a level.
  bool HasSubitems(uint32_t item) const { return item == root || (HasLevels() && levels.Contains(item)); }

  // The number of an item, or 0. "/" is the root where no entry has it.
  uint32_t Find(std::string_view text) const;
  std::string GetText(uint32_t item) const;
  // Where the texts come from.
  ItemNums& GetTexts() const { return items; }
  // The item and all below it.
  ItemSet GetItemsWithin(uint32_t item) const;
  ItemSet GetStoredItems() const;

 private:
  ItemNums& items;
  std::vector<uint32_t> above;
  uint32_t highest;
  ItemSet levels;
};

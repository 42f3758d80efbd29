/*
 * Answers questions about the hierarchy of one field from an array that names the item above each
 * item; the constructor marks what stands above another item as a level.
 */
#include "reports/field_items.h"

#include "engine/items/item_nums.h"

FieldItems::FieldItems(ItemNums& items, std::vector<uint32_t> itsAbove)
    : items(items),
      above(std::move(itsAbove)),
      highest(above.empty() ? items.GetNumItems() : static_cast<uint32_t>(above.size() - 1)),
      levels(HasLevels() ? highest : 0) {
  for (uint32_t item = root + 1; HasLevels() && item <= highest; item++) levels.Add(above[item]);
}

uint32_t FieldItems::Find(std::string_view text) const {
  if (text.empty()) return root;
  const uint32_t item = items.GetNumFromItem(text, false);
  // Only a "/" that the texts do not know means the root.
  if (item == 0 && text == "/") return root;
  return item <= highest ? item : 0;
}

std::string FieldItems::GetText(uint32_t item) const {
  const char* text = item == 0 ? nullptr : items.GetItemFromNum(item);
  return text ? text : "";
}

ItemSet FieldItems::GetItemsWithin(uint32_t item) const {
  ItemSet within(highest);
  if (item == 0) return within;
  within.Add(item);
  // One pass upward is enough: the item above has a lower number, so it was decided before.
  for (uint32_t below = item + 1; below <= highest; below++) {
    if (within.Contains(GetAbove(below))) within.Add(below);
  }
  return within;
}

ItemSet FieldItems::GetStoredItems() const {
  ItemSet stored(highest);
  for (uint32_t item = root + 1; item <= highest; item++) {
    if (!HasSubitems(item)) stored.Add(item);
  }
  return stored;
}

/*
 * Prints an item table, measures it and mends it. The dump goes through it by number, by slot of
 * the index and by offset of the text, so that the three can be compared. The check looks for
 * numbers whose text is missing or empty and can give each a text made from its number.
 */
#include "engine/items/item_nums.h"

// What the actions that print and check a database show of an item table.

void ItemNums::Dump(std::ostream& out) {
  if (!index) OpenIndex();
  IndexNewItems();
  // Taken only now, because IndexNewItems may double the slots and so move them.
  const std::span<const ItemIndex::Slot> slots = index->GetSlots();
  out << "---- Dumping items from itemnum table " << directory << " (cache=" << directory.empty() << "): \n"
      << "Hash table size: " << slots.size() << "\nnumitems: " << GetNumItems() << "\n";
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    const char* item = GetItemFromNum(n);
    out << "  num " << n << ": " << (item ? item : "") << "\n";
  }
  for (size_t i = 0; i < slots.size(); i++) {
    if (slots[i].itemnum != 0) out << "  slot " << i << ": " << slots[i].itemnum << "\n";
  }
  out << "offsets_by_num_size: " << texts->GetNumOffsets() << "\n";
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    if (uint32_t offset = texts->FindOffset(n)) out << "  num " << n << " -> offset " << offset << "\n";
  }
  out << "---------- END OF DUMP\n";
}

ItemNums::Statistics ItemNums::GetStatistics() {
  if (!index) OpenIndex();
  const std::span<const ItemIndex::Slot> slots = index->GetSlots();
  // A slot of 12 bytes and an offset of 4, so 1000 items make 16,000 bytes besides their texts.
  const uint64_t perItem = sizeof(ItemIndex::Slot) + sizeof(uint32_t);
  return {.indexSize = slots.size(),
          .numOffsets = texts->GetNumOffsets(),
          .poolSize = texts->GetPoolSize(),
          .usedPool = texts->GetUsedPool(),
          .allocated = slots.size_bytes() + texts->GetFileSizes(),
          .used = GetNumItems() * perItem + texts->GetUsedPool()};
}

void ItemNums::CheckAndRepair(bool repair, std::ostream& out) {
  constexpr uint32_t mostShown = 10;
  uint32_t errors = 0;
  // Number 1 is left out, as it is the empty text by rule.
  for (uint32_t n = 2; n <= GetNumItems(); n++) {
    const char* item = GetItemFromNum(n);
    if (item && *item != '\0') continue;
    // Counts before it compares: errors 1 to 10 are shown, later ones only counted and, if wanted,
    // repaired.
    const bool isShown = ++errors <= mostShown;
    if (isShown) out << "    !!! Corrupt item detected with itemnum=" << n << "; item is empty and not itemnum=1\n";
    if (!repair) continue;
    std::string value = "item#" + std::to_string(n);
    if (isShown)
      out << "        REPAIRING: Setting itemnum " << n << " to '" << value << "', in the " << directory << " field\n";
    // Throws if the table is read-only. As n is already in use, this also drops the index, which
    // the next search builds again.
    AddItemWithNum(n, value);
    if (isShown) out << "        REPAIRED: NOW itemnum " << n << " is '" << GetItemFromNum(n) << "'\n";
  }
  if (errors > mostShown) out << "    !!! (Further corrupt items suppressed)\n";
  out << "  Done checking itemnums for " << directory << "; checked items 1 through " << GetNumItems() << "; found "
      << errors << " errors\n";
}

#include "foundation/files.h"
#include "storage/item_nums.h"

// What the actions that print and check a database show of an item table.

void ItemNums::Dump(RunContext& ctx, std::ostream& out) {
  Save(ctx);
  std::optional<MappedFile> file;  // a table in memory has none
  if (FileExists(ctx, directory + "nums_by_item")) file.emplace(ctx, directory + "nums_by_item", MappedFile::ReadOnly);
  std::span<const uint32_t> numsByItem = file ? file->Elements<const uint32_t>() : std::span<const uint32_t>();
  out << "---- Dumping items from itemnum table " << directory << " (cache=" << directory.empty() << "): \n"
      << "Hash table size: " << numsByItem.size() << "\nnumitems: " << GetNumItems() << "\n";
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    const char* item = GetItemFromNum(ctx, n);
    out << "  num " << n << ": " << (item ? item : "") << "\n";
  }
  out << "nums_by_item_size: " << numsByItem.size() << "\n";
  size_t used = 0;
  for (size_t slot = 0; slot < numsByItem.size(); slot++) {
    if (numsByItem[slot] == 0) continue;
    out << "  slot " << slot << ": " << numsByItem[slot] << "\n";
    used++;
  }
  std::span<const uint32_t> places = offsets->Elements<const uint32_t>();
  out << "offsets_by_num_size: " << places.size() << "\n";
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    if (FindStoredForm(ctx, n)) out << "  num " << n << " -> offset " << places[n] << "\n";
  }
  out << "Total slots occupied: " << used << "\n---------- END OF DUMP\n";
}

void ItemNums::CheckAndRepair(RunContext& ctx, bool repair, std::ostream& out) {
  uint32_t errors = 0;
  for (uint32_t n = 2; n <= GetNumItems(); n++) {
    const char* item = GetItemFromNum(ctx, n);
    if (item && *item != '\0') continue;
    errors++;
    out << "    !!! Corrupt item detected with itemnum=" << n << "; item is empty and not itemnum=1\n";
    if (!repair) continue;
    std::string value = "item#" + std::to_string(n);
    out << "        REPAIRING: Setting itemnum " << n << " to '" << value << "', in the " << directory << " field\n";
    AddItemWithNum(ctx, n, value);
    out << "        REPAIRED: NOW itemnum " << n << " is '" << GetItemFromNum(ctx, n) << "'\n";
  }
  out << "  Done checking itemnums for " << directory << "; checked items 1 through " << GetNumItems() << "; found "
      << errors << " errors\n";
}

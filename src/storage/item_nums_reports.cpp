/*
 * Prints the contents and sizes of an item table, and finds numbers whose text is missing. Dump
 * and PrintStatistics first call Save and then map the nums_by_item file on their own, while they
 * read offsets, pool and header through the members of the open table. CheckAndRepair looks at the
 * texts only and writes replacements through AddItemWithNum.
 */
#include "config/display_format.h"
#include "foundation/files.h"
#include "storage/item_nums.h"

// What the actions that print and check a database show of an item table.

// A table in memory has no such file.
static std::optional<MappedFile> OpenNumsByItem(RunContext& ctx, const sstring& directory) {
  // The directory must end in a slash, since the file name is put right behind it.
  sstring path = directory + "nums_by_item";
  if (directory.empty() || !FileExists(ctx, path)) return {};
  return std::optional<MappedFile>(std::in_place, ctx, path, MappedFile::ReadOnly);
}

void ItemNums::Dump(RunContext& ctx, std::ostream& out) {
  Save(ctx);
  std::optional<MappedFile> file = OpenNumsByItem(ctx, directory);
  // Without a file the span is empty, so the sizes below print as 0 and the loop over the slots
  // does nothing.
  std::span<const uint32_t> numsByItem = file ? file->Elements<const uint32_t>() : std::span<const uint32_t>();
  out << "---- Dumping items from itemnum table " << directory << " (cache=" << directory.empty() << "): \n"
      << "Hash table size: " << numsByItem.size() << "\nnumitems: " << GetNumItems() << "\n";
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    const char* item = GetItemFromNum(ctx, n);
    // A null text must not reach the stream, so a number without a text prints as an empty one.
    out << "  num " << n << ": " << (item ? item : "") << "\n";
  }
  out << "nums_by_item_size: " << numsByItem.size() << "\n";
  size_t used = 0;
  for (size_t slot = 0; slot < numsByItem.size(); slot++) {
    if (numsByItem[slot] == 0) continue;
    out << "  slot " << slot << ": " << numsByItem[slot] << "\n";
    used++;
  }
  // Indexed by the item number itself, so the entry of item 1 is places[1].
  std::span<const uint32_t> places = offsets->Elements<const uint32_t>();
  out << "offsets_by_num_size: " << places.size() << "\n";
  for (uint32_t n = 1; n <= GetNumItems(); n++) {
    if (FindStoredForm(ctx, n)) out << "  num " << n << " -> offset " << places[n] << "\n";
  }
  out << "Total slots occupied: " << used << "\n---------- END OF DUMP\n";
}

ItemNums::Statistics ItemNums::PrintStatistics(RunContext& ctx, const sstring& fieldName, std::ostream& out) {
  Save(ctx);
  std::optional<MappedFile> numsByItem = OpenNumsByItem(ctx, directory);
  uint64_t slotBytes = numsByItem ? numsByItem->Size() : 0;
  uint32_t usedSlots = header->Elements<uint32_t>()[UsedSlots];
  // The pool begins with its own fill level in bytes, which is counted as used space below.
  uint32_t usedPool = pool->Elements<uint32_t>()[0];
  // Each used slot and each item number takes 4 bytes: 3 slots, 2 items and a pool filled to 40
  // give (3 + 2) * 4 + 40 = 60. The sum is widened to 64 bits before it is multiplied, so large
  // tables do not overflow.
  Statistics statistics = {.allocated = slotBytes + offsets->Size() + pool->Size(),
                           .used = (uint64_t{usedSlots} + GetNumItems()) * sizeof(uint32_t) + usedPool};
  auto print = [&](const char* name, auto value) {
    out << "itemmaps." << fieldName << "." << name << " = " << value << "\n";
  };
  print("nums_by_item_size", slotBytes / sizeof(uint32_t));
  print("nums_by_item_slots_occupied", usedSlots);
  print("offsets_by_num_size", offsets->Size() / sizeof(uint32_t));
  print("itemnamepool_size", pool->Size());
  print("poolpos offset", usedPool);
  print("bytes_allocated", FormatByteCount(ctx, static_cast<int64_t>(statistics.allocated)));
  print("bytes_used", FormatByteCount(ctx, static_cast<int64_t>(statistics.used)));
  return statistics;
}

void ItemNums::CheckAndRepair(RunContext& ctx, bool repair, std::ostream& out) {
  uint32_t errors = 0;
  // Starts at 2 because number 1 is the empty text by rule.
  for (uint32_t n = 2; n <= GetNumItems(); n++) {
    const char* item = GetItemFromNum(ctx, n);
    if (item && *item != '\0') continue;
    errors++;
    out << "    !!! Corrupt item detected with itemnum=" << n << "; item is empty and not itemnum=1\n";
    if (!repair) continue;
    // The number in the text keeps the replacements distinct: item 7 becomes "item#7". The item
    // keeps its number, so whatever refers to it stays valid.
    std::string value = "item#" + std::to_string(n);
    out << "        REPAIRING: Setting itemnum " << n << " to '" << value << "', in the " << directory << " field\n";
    AddItemWithNum(ctx, n, value);
    out << "        REPAIRED: NOW itemnum " << n << " is '" << GetItemFromNum(ctx, n) << "'\n";
  }
  out << "  Done checking itemnums for " << directory << "; checked items 1 through " << GetNumItems() << "; found "
      << errors << " errors\n";
}

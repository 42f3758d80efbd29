/*
 * Decides which items of a field get a row in a report, and which items a search finds. Both maps
 * number the rows from 1 in the order of the items, with 0 for items that count in no row. Items
 * with subitems are groups: they get a row only where MapToItemsBelow stops at their level, and
 * the search skips them.
 */
#include "reports/report_rows.h"

#include <algorithm>
#include <numeric>
#include <string>

#include "base/split_string.h"

namespace {

std::string ToSmallLetters(std::string_view text) {
  std::string small(text);
  // Changes only A to Z, so the bytes of other letters in UTF-8 stay whole.
  for (char& c : small) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
  return small;
}

void AddRow(RowMap& map, uint32_t item) {
  map.itemOfRow.push_back(item);
  map.rowOfItem[item] = map.GetRowCount();
}

}  // namespace

RowMap MapToItemsBelow(const FieldItems& items, uint32_t top, int levels) {
  RowMap map{.rowOfItem = std::vector<uint32_t>(items.GetHighest() + 1)};
  if (!items.HasLevels() && top == FieldItems::root && levels > 0 && items.GetHighest() > top) {
    map.itemOfRow.resize(items.GetHighest() - top);
    // Both lists are plain sequences: with top 1 and highest item 4, rowOfItem is 0 0 1 2 3 and
    // itemOfRow is 2 3 4.
    std::iota(map.rowOfItem.begin() + top, map.rowOfItem.end(), 0);
    std::iota(map.itemOfRow.begin(), map.itemOfRow.end(), top + 1);
    return map;
  }
  constexpr int elsewhere = -1;
  std::vector<int> depths(items.GetHighest() + 1, elsewhere);  // below the top
  depths[top] = 0;
  // One pass is enough as long as an item comes after the one above it, whose depth and row are
  // read here.
  for (uint32_t item = top + 1; item <= items.GetHighest(); item++) {
    uint32_t above = items.GetAbove(item);
    if (depths[above] == elsewhere) continue;
    depths[item] = depths[above] + 1;
    // With levels 1, an item at depth 2 counts in the row of the item above it. With levels 0, all
    // inherit the 0 of the top and there are no rows.
    if (depths[item] > levels) {
      map.rowOfItem[item] = map.rowOfItem[above];
    } else if (depths[item] == levels || !items.HasSubitems(item)) {
      AddRow(map, item);
    }
  }
  return map;
}

RowMap MapToStoredItems(const FieldItems& items, uint32_t top) {
  RowMap map{.rowOfItem = std::vector<uint32_t>(items.GetHighest() + 1)};
  ItemSet within = items.GetItemsWithin(top);
  for (uint32_t item = top + 1; item <= items.GetHighest(); item++) {
    if (within.Contains(item) && !items.HasSubitems(item)) AddRow(map, item);
  }
  return map;
}

ItemSet FindItemsWithWords(const FieldItems& items, const ItemLabels& labels, std::string_view words) {
  const std::vector<std::string> wanted = SplitWords(ToSmallLetters(words));
  ItemSet found(items.GetHighest());
  std::string buffer;
  for (uint32_t item = FieldItems::root + 1; item <= items.GetHighest(); item++) {
    if (items.HasSubitems(item)) continue;
    const std::string stored = items.GetText(item);
    std::string text = ToSmallLetters(labels.GetSearchText(stored, buffer));
    if (ItemLabels::MayBeShownOtherwise(text)) text += ' ' + ToSmallLetters(labels.GetShownSingleLabel(stored));
    // A word counts anywhere in the text, even inside a longer one. Without words, every stored
    // item is found.
    if (std::ranges::all_of(wanted, [&](const std::string& word) { return text.find(word) != text.npos; })) {
      found.Add(item);
    }
  }
  return found;
}

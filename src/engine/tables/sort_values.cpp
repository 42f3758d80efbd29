/*
 * Prepares the numbers by which rows are sorted, so that comparing two cells is comparing two
 * unsigned integers. Where the cell itself is not enough, FindValues reads the column once and
 * maps each distinct cell to a number: the size of a set, the place of a text among the others, or
 * the number or time that a text stands for. SortValues::Get then looks these up for each row.
 */
#include "engine/tables/sort_values.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <span>

#include "base/dates.h"
#include "engine/items/database_files.h"
#include "engine/items/integer_lists.h"

namespace {

// Numbers items in the order of their texts, by eight bytes at a time: so a text is seldom compared as a whole, and
// none is copied.
class TextOrder {
 public:
  struct Item {
    int32_t itemnum;
    uint64_t bytes = 0;
  };
  using GetText = std::function<const char*(int32_t itemnum)>;

  TextOrder(GetText getText, IntegerHashMap<uint64_t>& order) : getText(std::move(getText)), order(order) {}

  // Items whose texts are the same up to the position.
  void Add(std::span<Item> items, size_t position = 0) {
    for (Item& item : items) item.bytes = GetBytes(getText(item.itemnum) + position);
    std::ranges::sort(items, {}, &Item::bytes);
    for (auto first = items.begin(); first != items.end();) {
      uint64_t bytes = first->bytes;
      auto last = std::find_if(first, items.end(), [&](const Item& item) { return item.bytes != bytes; });
      // A last byte of 0 means that the texts ended here, so they are equal but for case and share
      // one number. A text of exactly eight bytes takes one more round, which reads just its final
      // 0.
      bool isEndOfText = (bytes & 0xFF) == 0;
      if (last - first > 1 && !isEndOfText) {
        Add({first, last}, position + sizeof bytes);
      } else {
        for (auto item = first; item != last; ++item) order.SetValue(item->itemnum, next);
        next++;
      }
      first = last;
    }
  }

 private:
  // Filled up with 0 behind the end of the text.
  static uint64_t GetBytes(const char* text) {
    uint64_t bytes = 0;
    for (int shift = 56; shift >= 0 && *text; shift -= 8, text++) {
      uint64_t c = static_cast<uint8_t>(*text);
      // The first character goes into the highest byte, so numbers compare as the texts do: "Ab"
      // becomes 0x6162000000000000.
      bytes |= (c >= 'A' && c <= 'Z' ? c + 'a' - 'A' : c) << shift;
    }
    return bytes;
  }

  GetText getText;
  IntegerHashMap<uint64_t>& order;
  uint64_t next = 0;
};

}  // namespace

SortValues::SortValues(LocalFileTable& table, const SortKey& key)
    : column(table.GetColumn(key.column)), ascending(key.ascending) {
  if (column.type == tct_set || (column.HoldsItems() && key.type != SortType::Integer && key.type != SortType::Float))
    FindValues(table, key.column, key.type);
}

uint64_t SortValues::Ascending(double value) {
  // Adding 0.0 turns -0.0 into 0.0, so that both get the same bits.
  uint64_t bits = std::bit_cast<uint64_t>(value + 0.0);  // there are two zeros
  // Negative numbers are inverted, as their bits grow with the distance from zero; the others get
  // the top bit and come behind them. So -1.0 becomes 0x400FFFFFFFFFFFFF and 1.0 becomes
  // 0xBFF0000000000000.
  return bits >> 63 ? ~bits : bits | uint64_t{1} << 63;
}

void SortValues::FindValues(LocalFileTable& table, colnum_t col, SortType type) {
  valueOfCell = std::make_unique<IntegerHashMap<uint64_t>>();
  std::vector<TextOrder::Item> items;
  const char* row = table.GetRows();
  for (rownum_t i = 0; i < table.GetNumRows(); i++, row += table.GetRowSize()) {
    int32_t cell = ReadCell<int32_t>(row, column);
    if (cell == nullInt32 || valueOfCell->FindValue(cell)) continue;
    // Only a placeholder, which keeps a cell from being listed twice. Every cell that is not null
    // needs an entry, because GetAscending uses the result of its search unchecked.
    valueOfCell->SetValue(cell, 0);
    items.push_back({cell});
  }

  if (column.type == tct_set) {
    IntegerLists& lists = table.GetSetColumnIntegerLists(col);
    for (auto& list : items)
      valueOfCell->SetValue(list.itemnum, list.itemnum == 0 ? 0 : lists.CountValues(list.itemnum));
    return;
  }

  ItemNums* itemNums = table.FindItems(col);
  auto getText = [&](int32_t itemnum) {
    // Without items, or for item 0, the text is empty, so such rows are still given a value.
    const char* text = itemNums && itemnum > 0 ? itemNums->GetItemFromNum(itemnum) : nullptr;
    return text ? text : "";
  };
  using Order = StoredField::Order;
  const bool hasField = column.type == tct_database_itemnum && itemNums;
  const Order order = hasField ? table.GetDatabase().GetField(column.dbfieldnum).order : Order::Text;
  if (type == SortType::ItemText || (type == SortType::Natural && order == Order::Text))
    return TextOrder(getText, *valueOfCell).Add(items);

  // Left are chronological order and fields whose own order is not that of texts. As numbers "9"
  // comes before "10", which as texts would be the other way round.
  for (const TextOrder::Item& item : items) {
    const char* text = getText(item.itemnum);
    valueOfCell->SetValue(item.itemnum, Ascending(order == Order::Number ? atol(text) : ParseDateTimeToEpoch(text)));
  }
}

/*
 * Picks a span of rows from a ranking without sorting everything. FirstRows thins out candidates
 * by rank while they are gathered, and TakeRowsInOrder then narrows them to the wanted places.
 * Sort texts are asked for only in groups of equal rank, through a callback. AddSortText writes
 * texts whose plain byte order is the wanted order, so comparing strings is enough.
 */
#include "engine/tables/row_order.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <span>

#include "base/dates.h"
#include "base/ip_address.h"

namespace {

// The highest byte comes first, so that texts compare like the numbers: 258 ends in the bytes 1
// and 2. The mark in front decides before any digit does.
void AddNumber(uint64_t number, std::string& text, char mark = '\x01') {
  char bytes[9] = {mark};
  for (int i = 8; i > 0; i--, number >>= 8) bytes[i] = static_cast<char>(number);
  text.append(bytes, sizeof bytes);
}

// Of "404" or "-12.50" the whole part, then the decimals as they are; below zero both turned round. False for other
// items.
bool AddDecimal(std::string_view item, std::string& text) {
  const bool isBelowZero = item.starts_with('-');
  const char* const itemEnd = item.data() + item.size();
  uint64_t whole = 0;
  const auto [end, error] = std::from_chars(item.data() + isBelowZero, itemEnd, whole);
  const std::string_view decimals(end, itemEnd);
  if (error != std::errc() || !(decimals.empty() || decimals[0] == '.')) return false;
  // A second point or a letter makes it no decimal: "12.5" passes, "1.2.3" does not. A whole part
  // too large for 64 bits has failed above.
  if (decimals.find_first_not_of("0123456789", 1) != std::string_view::npos) return false;
  if (!isBelowZero) {
    AddNumber(whole, text);
    text += decimals;
    return true;
  }
  // Turned bits make the larger amount sort first, and the mark 0 puts all of these before the
  // numbers marked 1.
  AddNumber(~whole, text, '\0');
  for (char c : decimals) text += static_cast<char>(~c);
  // Without this end "-12" would be a prefix of "-12.5" and sort before it. 0xff is greater than a
  // turned point, so -12.5 comes first.
  text += '\xff';
  return true;
}

bool IsDate(std::string_view item) {
  return item.size() == 20 && item[2] == '/' && item[6] == '/' && item[11] == ' ';
}

// Adds the first ones of some rows with the same rank. Of the others no text is kept: they can be millions.
void AddInTextOrder(std::span<const RankedRow> rows, bool descend, size_t count, const AddRowText& addSortText,
                    std::vector<RankedRow>& ordered) {
  if (rows.size() == 1) {
    ordered.push_back(rows[0]);
    return;
  }
  using TextOfRow = std::pair<std::string, const RankedRow*>;
  const auto isBefore = [descend](const TextOfRow& a, const TextOfRow& b) {
    const int order = a.first.compare(b.first);
    // Equal texts go by row number, ascending even when texts descend.
    if (order == 0) return a.second->row < b.second->row;
    return descend ? order > 0 : order < 0;
  };
  TextOfRow next;  // with one piece of memory for all texts
  std::vector<TextOfRow> first;
  std::optional<TextOfRow> last;  // that can be among them
  for (const RankedRow& row : rows) {
    next.first.clear();
    next.second = &row;
    addSortText(row.row, next.first);
    if (last && isBefore(*last, next)) continue;
    first.push_back(next);
    // With a count of 10, 1020 texts are gathered and then cut to 11. The eleventh becomes the
    // bound, and rows behind it are skipped from then on.
    if (first.size() < 2 * count + 1000) continue;
    std::nth_element(first.begin(), first.begin() + count, first.end(), isBefore);
    first.resize(count + 1);
    last = first.back();
  }
  std::sort(first.begin(), first.end(), isBefore);
  for (size_t i = 0; i < std::min(count, first.size()); i++) ordered.push_back(*first[i].second);
}

}  // namespace

void FirstRows::ForgetOthers() {
  auto byRank = [&](const RankedRow& a, const RankedRow& b) {
    return largestFirst ? a.rank > b.rank : a.rank < b.rank;
  };
  if (end < rows.size()) {
    std::nth_element(rows.begin(), rows.begin() + end, rows.end(), byRank);
    const RankedRow last = rows[end];
    lastRank = last.rank;
    // Rows that tie with the one at place `end` stay, because only their texts can tell which come
    // first.
    std::erase_if(rows, [&](const RankedRow& row) { return byRank(last, row); });
  }
  // Waiting for twice as many rows keeps selections rare even if ties leave many behind: 900 kept
  // rows mean the next at 1800.
  nextSelection = std::max(nextSelection, 2 * rows.size());
}

std::vector<RankedRow> TakeRowsInOrder(std::vector<RankedRow> rows, RowOrder order, size_t first, size_t end,
                                       const AddRowText& addSortText) {
  end = std::min(end, rows.size());
  if (first >= end) return {};
  auto byRank = [order](const RankedRow& a, const RankedRow& b) {
    return order.largestFirst ? a.rank > b.rank : a.rank < b.rank;
  };
  // Which rows are wanted is known but for those with the rank of the first and of the last one.
  std::nth_element(rows.begin(), rows.begin() + first, rows.end(), byRank);
  // A copy, since the steps below move the rows about.
  const RankedRow firstWanted = rows[first];
  std::nth_element(rows.begin() + first, rows.begin() + end - 1, rows.end(), byRank);
  const RankedRow lastWanted = rows[end - 1];
  auto middle =
      std::partition(rows.begin(), rows.end(), [&](const RankedRow& row) { return byRank(row, firstWanted); });
  // For ranks 9 7 7 7 3 3 and places 2 to 4 this is 1. The groups then give all three 7s and one
  // 3, and the first 7 is dropped at the end.
  size_t before = middle - rows.begin();
  auto after = std::partition(middle, rows.end(), [&](const RankedRow& row) { return !byRank(lastWanted, row); });

  if (byRank(firstWanted, lastWanted)) std::sort(middle, after, byRank);  // else all are equal

  std::vector<RankedRow> wanted;
  for (auto group = middle; wanted.size() < end - before;) {
    const auto groupEnd = std::find_if(group, after, [&](const RankedRow& row) { return byRank(*group, row); });
    AddInTextOrder({group, groupEnd}, order.textsDescend, end - before - wanted.size(), addSortText, wanted);
    group = groupEnd;
  }
  wanted.erase(wanted.begin(), wanted.begin() + first - before);
  return wanted;
}

void AddSortText(std::string_view item, std::string_view label, std::string& text) {
  if (IsDate(item)) {
    AddNumber(ParseDateTimeToEpoch(item), text);
  } else if (IsNumericIPAddress(item)) {
    AddNumber(IPStringToNumber(item), text);
  } else if (!AddDecimal(item, text)) {
    for (char c : label) text += c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
  }
  // The zero byte ends the label, so that "ab" sorts before "abc" whatever the items are.
  text += '\0';
  text += item;  // items that look alike have a fixed order, too
}

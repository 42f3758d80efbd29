#include "engine/tables/row_order.h"

#include <algorithm>
#include <charconv>

#include "base/dates.h"
#include "base/ip_address.h"

namespace {

std::string NumberText(uint64_t number) {
  std::string text(9, '\x01');
  for (int i = 8; i > 0; i--, number >>= 8) text[i] = static_cast<char>(number);
  return text;
}

bool IsDate(std::string_view item) {
  return item.size() == 20 && item[2] == '/' && item[6] == '/' && item[11] == ' ';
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
    std::erase_if(rows, [&](const RankedRow& row) { return byRank(last, row); });
  }
  nextSelection = std::max(nextSelection, 2 * rows.size());
}

std::vector<RankedRow> TakeRowsInOrder(std::vector<RankedRow> rows, RowOrder order, size_t first, size_t end,
                                       const std::function<std::string(uint64_t row)>& getSortText) {
  end = std::min(end, rows.size());
  if (first >= end) return {};
  auto byRank = [order](const RankedRow& a, const RankedRow& b) {
    return order.largestFirst ? a.rank > b.rank : a.rank < b.rank;
  };
  // Which rows are wanted is known but for those with the rank of the first and of the last one.
  std::nth_element(rows.begin(), rows.begin() + first, rows.end(), byRank);
  const RankedRow firstWanted = rows[first];
  std::nth_element(rows.begin() + first, rows.begin() + end - 1, rows.end(), byRank);
  const RankedRow lastWanted = rows[end - 1];
  auto middle =
      std::partition(rows.begin(), rows.end(), [&](const RankedRow& row) { return byRank(row, firstWanted); });
  size_t before = middle - rows.begin();
  auto after = std::partition(middle, rows.end(), [&](const RankedRow& row) { return !byRank(lastWanted, row); });

  struct Candidate {
    RankedRow row;
    std::string text;
  };
  std::vector<Candidate> candidates;
  for (auto row = middle; row != after; ++row) candidates.push_back({*row, ""});
  std::ranges::sort(candidates, [&](const Candidate& a, const Candidate& b) { return byRank(a.row, b.row); });
  for (auto group = candidates.begin(); group != candidates.end();) {
    auto groupEnd =
        std::find_if(group, candidates.end(), [&](const Candidate& c) { return byRank(group->row, c.row); });
    if (groupEnd - group > 1) {
      for (auto candidate = group; candidate != groupEnd; ++candidate)
        candidate->text = getSortText(candidate->row.row);
      std::sort(group, groupEnd, [order](const Candidate& a, const Candidate& b) {
        return order.textsDescend ? a.text > b.text : a.text < b.text;
      });
    }
    group = groupEnd;
  }

  std::vector<RankedRow> wanted;
  for (size_t i = first - before; i < end - before; i++) wanted.push_back(candidates[i].row);
  return wanted;
}

std::string GetSortText(std::string_view item, std::string_view label) {
  std::string text(label);
  for (char& c : text) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
  uint64_t number = 0;
  auto [end, error] = std::from_chars(item.data(), item.data() + item.size(), number);
  if (error == std::errc() && end == item.data() + item.size()) {
    text = NumberText(number);
  } else if (IsDate(item)) {
    text = NumberText(ParseDateTimeToEpoch(item));
  } else if (IsNumericIPAddress(item)) {
    text = NumberText(IPStringToNumber(item));
  }
  return text + '\0' + std::string(item);  // items that look alike have a fixed order, too
}

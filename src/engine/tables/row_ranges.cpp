/*
 * Combines and cuts lists of row ranges, each in one pass that relies on their ascending order;
 * the end of a range is not part of it.
 */
#include "engine/tables/row_ranges.h"

#include <algorithm>

RowRanges Intersect(const RowRanges& a, const RowRanges& b) {
  RowRanges both;
  for (auto i = a.begin(), j = b.begin(); i != a.end() && j != b.end();) {
    RowRange common = {std::max(i->first, j->first), std::min(i->end, j->end)};
    if (common.first < common.end) both.push_back(common);
    // The range that ends first can't overlap anything further on in the other list.
    i->end < j->end ? ++i : ++j;
  }
  return both;
}

RowRanges Unite(const RowRanges& a, const RowRanges& b) {
  RowRanges all(a.size() + b.size()), united;
  std::ranges::merge(a, b, all.begin(), {}, &RowRange::first, &RowRange::first);
  for (const RowRange& range : all) {
    // Ranges that merely touch are joined: 0 to 5 and 5 to 9 become 0 to 9.
    if (united.empty() || range.first > united.back().end) {
      united.push_back(range);
    } else {
      united.back().end = std::max(united.back().end, range.end);
    }
  }
  return united;
}

std::vector<RowRange> CutIntoParts(const RowRanges& ranges, rownum_t rowCount, rownum_t mostRows) {
  std::vector<RowRange> parts;
  for (const RowRange& range : ranges) {
    const rownum_t end = std::min(range.end, rowCount);
    for (rownum_t first = range.first; first < end; first += mostRows) {
      parts.push_back({first, std::min(first + mostRows, end)});
    }
  }
  return parts;
}

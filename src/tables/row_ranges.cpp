/*
 * Intersects two ascending lists in one pass.
 */
#include "tables/row_ranges.h"

#include <algorithm>

RowRanges Intersect(const RowRanges& a, const RowRanges& b) {
  RowRanges both;
  for (auto i = a.begin(), j = b.begin(); i != a.end() && j != b.end();) {
    RowRange common = {std::max(i->first, j->first), std::min(i->end, j->end)};
    if (common.first < common.end) both.push_back(common);
    // The range that ends first cannot meet later ones of the other list.
    i->end < j->end ? ++i : ++j;
  }
  return both;
}

#include "reports/indexed_rows.h"

#include <algorithm>
#include <iterator>

using Kind = FilterCondition::Kind;

namespace {

// A hard disk needs some milliseconds for each place of a file, in which it can also read some thousand rows.
constexpr rownum_t rowsForRange = 4'000;
// Reading what lies between two rows is as fast as going from one to the other.
constexpr size_t bytesBetweenRanges = 64 << 10;

using Rows = std::optional<std::vector<rownum_t>>;  // that ascend; nothing when the indices do not tell

class RowFinder {
 public:
  RowFinder(LocalFileTable& table, const FilteredColumns& columns) : table(table), columns(columns) {}

  Rows Find(const FilterCondition& condition) const {
    switch (condition.kind) {
      case Kind::Nothing:
        return std::vector<rownum_t>();
      case Kind::HasItem:
        return FindRowsWithItem(condition);
      case Kind::All:
        return FindSmallestPart(condition);
      case Kind::Any: {
        std::vector<const FilterCondition*> parts;
        for (const FilterCondition& part : condition.parts) parts.push_back(&part);
        return FindAny(parts);
      }
      default:
        return {};
    }
  }

  // Each needs an answer.
  Rows FindAny(const std::vector<const FilterCondition*>& conditions) const {
    std::vector<rownum_t> all;
    for (const FilterCondition* condition : conditions) {
      const Rows rows = Find(*condition);
      if (!rows) return {};
      std::vector<rownum_t> both;
      std::ranges::set_union(all, *rows, std::back_inserter(both));
      all = std::move(both);
    }
    return all;
  }

 private:
  Rows FindRowsWithItem(const FilterCondition& condition) const {
    const TableColumn* column = columns.ofField[condition.field];
    if (!column) return {};
    const size_t mostItems = 10 * table.GetNumRows() / rowsForRange;  // more will hardly lie in so few places
    std::vector<int64_t> items;
    for (uint32_t item = 1; item <= condition.items->GetHighest(); item++) {
      if (!condition.items->Contains(item)) continue;
      if (items.size() == mostItems) return {};
      items.push_back(item);
    }
    constexpr rownum_t oneOfRows = 100;  // when they are more they are nearly everywhere
    return table.GetIndices().FindRows(static_cast<colnum_t>(column - &table.GetColumn(0)), items, oneOfRows);
  }

  Rows FindSmallestPart(const FilterCondition& condition) const {
    Rows smallest;
    for (const FilterCondition& part : condition.parts) {
      Rows rows = Find(part);
      if (rows && (!smallest || rows->size() < smallest->size())) smallest = std::move(rows);
    }
    return smallest;
  }

  LocalFileTable& table;
  const FilteredColumns& columns;
};

}  // namespace

std::optional<RowRanges> FindIndexedRows(LocalFileTable& mainTable, const FilteredColumns& columns,
                                         const std::vector<const FilterCondition*>& filters) {
  const Rows rows = RowFinder(mainTable, columns).FindAny(filters);
  if (!rows) return {};
  const rownum_t mostRanges = mainTable.GetNumRows() / rowsForRange;
  const rownum_t rowsBetween = bytesBetweenRanges / mainTable.GetRowSize();
  RowRanges ranges;
  for (rownum_t row : *rows) {
    if (ranges.empty() || row > ranges.back().end + rowsBetween) {
      if (ranges.size() == mostRanges) return {};
      ranges.push_back({row, row});
    }
    ranges.back().end = row + 1;
  }
  return ranges;
}

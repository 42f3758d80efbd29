/*
 * Finds the rows of a table that meet a condition, in batches. The constructor narrows the rows
 * down once, to ranges or to a list of candidates; each NextRows then takes a batch of these and
 * lets the compiled condition remove what does not match. FindMatches drains a filter into one
 * flag per row.
 */
#include "engine/sql/row_filter.h"

#include <algorithm>

#include "engine/items/database_files.h"

namespace {

constexpr size_t rowsAtOnce = 1024;  // their numbers and cells fit into the processor's first cache

}  // namespace

RowFilter::RowFilter(const KSQLCondition& itsCondition, Table& table)
    : table(table), condition(CompileCondition(itsCondition, table)) {
  const bool mayUseIndices = table.GetDatabase().GetSettings().usesIndices;
  ranges = {{0, table.GetNumRows()}};
  if (mayUseIndices) ranges = Intersect(ranges, condition->FindRanges());
  if (mayUseIndices && !ranges.empty()) candidates = condition->FindRows();
  if (!candidates) return;
  auto isInRanges = [&](rownum_t row) {
    return std::ranges::any_of(ranges, [row](RowRange r) { return row >= r.first && row < r.end; });
  };
  // Once there are candidates the ranges are not looked at again, so they must be applied here.
  std::erase_if(*candidates, [&](rownum_t row) { return !isInRanges(row); });
}

// Ask before the first NextRows, as TakeCandidates moves the start of the ranges it has used.
rownum_t RowFilter::EstimateMatchCount() const {
  if (candidates) return candidates->size();
  rownum_t count = 0;
  for (RowRange range : ranges) count += range.end - range.first;
  return count;
}

const std::vector<rownum_t>& RowFilter::NextRows() {
  do {
    TakeCandidates();
    if (rows.empty()) break;
    // May leave nothing of a batch. The loop then goes on, because an empty result tells the
    // caller that the rows have ended.
    condition->Filter(rows);
  } while (rows.empty());
  return rows;
}

void RowFilter::TakeCandidates() {
  rows.clear();
  if (candidates) {
    size_t count = std::min(rowsAtOnce, candidates->size() - nextCandidate);
    auto from = candidates->begin() + static_cast<ptrdiff_t>(nextCandidate);
    rows.assign(from, from + static_cast<ptrdiff_t>(count));
    nextCandidate += count;
    return;
  }
  for (; nextRange < ranges.size() && rows.size() < rowsAtOnce; nextRange++) {
    auto& [first, end] = ranges[nextRange];
    // The ranges 0 to 100 and 200 to 2000 give a first batch of 100 and 924 rows; the next one
    // begins at 1124.
    const rownum_t stop = std::min(end, first + rowsAtOnce - rows.size());
    for (; first < stop; first++) rows.push_back(first);
    if (first == stop && stop < end) break;
  }
}

std::vector<bool> FindMatches(const KSQLCondition& condition, Table& table) {
  std::vector<bool> matches(table.GetNumRows());
  RowFilter filter(condition, table);
  for (const auto* rows = &filter.NextRows(); !rows->empty(); rows = &filter.NextRows()) {
    for (rownum_t row : *rows) matches[row] = true;
  }
  return matches;
}

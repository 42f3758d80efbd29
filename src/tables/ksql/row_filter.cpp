/*
 * Walks the rows of a table that meet a condition, one batch at a time. The constructor narrows
 * the range and may get a list of candidates; without one, batches are made of consecutive rows.
 * The condition then filters each batch, and an empty batch means the end.
 */
#include "tables/ksql/row_filter.h"

#include <algorithm>

#include "config/node_access.h"
#include "config/process_state.h"

namespace {

constexpr size_t rowsAtOnce = 1024;  // their numbers and cells fit into the processor's first cache

// Switches for people who look for mistakes.
bool MayUseIndices(RunContext& ctx) {
  ConfigNode* switches = ctx.processState.volatileNode;
  return !OptionBool(ctx, switches, "force_full_table_scan", false) &&
         !OptionBool(ctx, switches, "disable_ksql_indices", false);
}

}  // namespace

RowFilter::RowFilter(RunContext& ctx, const KSQLCondition& condition, Table& table, RowRange range)
    : table(table), condition(CompileCondition(ctx, condition, table)) {
  const bool mayUseIndices = MayUseIndices(ctx);
  RowRange matches = mayUseIndices ? this->condition->FindRange(ctx) : RowRange();
  next = std::min(std::max(range.first, matches.first), table.GetNumRows());
  // The outer max keeps end from falling below next: range 0 to 10 and matches 20 to 30 among 100
  // rows give 20 and 20.
  end = std::max(next, std::min({range.end, matches.end, table.GetNumRows()}));
  if (!mayUseIndices || next == end) return;
  candidates = this->condition->FindRows(ctx);
  if (candidates) std::erase_if(*candidates, [&](rownum_t row) { return row < next || row >= end; });
}

const std::vector<rownum_t>& RowFilter::NextRows(RunContext& ctx) {
  do {
    TakeCandidates(ctx);
    // Empty before filtering means that no rows are left; a batch that the filter empties only
    // leads to the next one.
    if (rows.empty()) break;
    condition->Filter(ctx, rows);
  } while (rows.empty());
  return rows;
}

void RowFilter::TakeCandidates(RunContext& ctx) {
  rows.clear();
  if (candidates) {
    size_t count = std::min(rowsAtOnce, candidates->size() - nextCandidate);
    auto from = candidates->begin() + static_cast<ptrdiff_t>(nextCandidate);
    rows.assign(from, from + static_cast<ptrdiff_t>(count));
    nextCandidate += count;
    return;
  }
  bool knowsItsLength = table.IsLocal() || table.IsJoin();
  for (; next < end && rows.size() < rowsAtOnce; next++) {
    // The first row that does not exist becomes the end, so later calls stop at once.
    if (!knowsItsLength && !table.RowExists(ctx, next)) {
      end = next;
      break;
    }
    rows.push_back(next);
  }
}

std::vector<bool> FindMatches(RunContext& ctx, const KSQLCondition& condition, Table& table) {
  std::vector<bool> matches(table.GetNumRows());
  RowFilter filter(ctx, condition, table);
  // Each call refills the same vector, so a batch must be used up before the next.
  for (const auto* rows = &filter.NextRows(ctx); !rows->empty(); rows = &filter.NextRows(ctx)) {
    for (rownum_t row : *rows) matches[row] = true;
  }
  return matches;
}

/*
 * Turns a resolved filter into the text of an SQL condition, from the leaves of the filter tree
 * up. Compare writes the leaves as lists, ranges and comparisons, and MeetsAll, MeetsAny and
 * MeetsNot join what their parts became. Each step hands on a condition, where an empty text lets
 * all entries through, together with a flag for its exactness. A step may widen a condition only
 * if it also clears that flag, since MeetsNot relies on it.
 */
#include "reports/entry_sieve.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "net/sql/sql_times.h"

using Kind = FilterCondition::Kind;

namespace {

// For what cannot be asked: no condition, so all entries pass, and not exact, so that MeetsNot
// does not turn it into "nothing".
const EntrySieve unknown{.isExact = false};

// "(a and b)"
std::string Join(const std::vector<std::string>& conditions, const char* word) {
  // One condition stays without parentheses, and none gives the empty text, which lets all
  // through.
  if (conditions.size() < 2) return conditions.empty() ? "" : conditions[0];
  std::string joined;
  for (const std::string& condition : conditions) joined += (joined.empty() ? "(" : word) + condition;
  return joined + ")";
}

// --- Sets of numbers

struct Run {
  uint64_t first, last;
  uint64_t GetLength() const { return last - first + 1; }
};

// Numbers count from 1, so 0 is never asked about. With 3, 4, 5 and 9 in the set the runs are 3 to
// 5 and 9 to 9, in rising order and with a gap between neighbours.
template <class Contains>
std::vector<Run> FindRuns(uint64_t highest, Contains contains) {
  std::vector<Run> runs;
  for (uint64_t number = 1; number <= highest; number++) {
    if (!contains(number)) continue;
    if (!runs.empty() && runs.back().last + 1 == number) {
      runs.back().last = number;
    } else {
      runs.push_back({number, number});
    }
  }
  return runs;
}

// Leaves fewer runs, with what lies in the smallest gaps between them.
std::vector<Run> CloseGaps(const std::vector<Run>& runs, size_t most) {
  if (runs.size() <= most) return runs;
  std::vector<uint64_t> gaps;
  for (size_t i = 1; i < runs.size(); i++) gaps.push_back(runs[i].first - runs[i - 1].last);
  // More runs than `most` means at least `most` gaps, so the index is valid. Closing the gap of
  // that rank and those not larger leaves at most `most` runs: for 1-2, 5-6 and 20-21 with most =
  // 2 the gaps are 3 and 14, 3 is closed, and 1-6 and 20-21 remain.
  std::ranges::nth_element(gaps, gaps.begin() + (most - 1), std::greater());
  const uint64_t largestClosed = gaps[most - 1];
  std::vector<Run> closed{runs[0]};
  for (size_t i = 1; i < runs.size(); i++) {
    if (runs[i].first - runs[i - 1].last > largestClosed) {
      closed.push_back(runs[i]);
    } else {
      closed.back().last = runs[i].last;
    }
  }
  return closed;
}

// "(page between 10 and 2000 or page in (3,7))". Servers sort a list, and look each number up in it; ranges they
// compare one by one.
EntrySieve IsOneOf(const std::string& column, std::vector<Run> runs, size_t longestList) {
  constexpr size_t mostRanges = 8;
  constexpr uint64_t fewestInRange = 4;
  // An empty condition would let all through, so the empty set needs one that is never true.
  if (runs.empty()) return {"1 = 0"};

  std::vector<Run> ranges = runs;
  std::ranges::sort(ranges, std::greater(), &Run::GetLength);
  ranges.resize(std::min(ranges.size(), mostRanges));
  std::erase_if(ranges, [](const Run& run) { return run.GetLength() < fewestInRange; });
  auto isInRange = [&](const Run& run) { return std::ranges::find(ranges, run.first, &Run::first) != ranges.end(); };
  uint64_t listed = 0;
  for (const Run& run : runs) listed += isInRange(run) ? 0 : run.GetLength();
  const bool isExact = listed <= longestList;
  // With too many single numbers all runs become ranges, even short ones, and the list stays
  // empty. Numbers in the closed gaps pass too, hence the lost exactness.
  if (!isExact) ranges = runs = CloseGaps(runs, mostRanges);

  std::vector<std::string> conditions;
  std::string list;
  for (const Run& run : runs) {
    if (isInRange(run)) {
      conditions.push_back(column + " between " + std::to_string(run.first) + " and " + std::to_string(run.last));
      continue;
    }
    for (uint64_t number = run.first; number <= run.last; number++) {
      list += (list.empty() ? "" : ",") + std::to_string(number);
    }
  }
  if (!list.empty()) conditions.push_back(column + " in (" + list + ")");
  return {Join(conditions, " or "), isExact};
}

// --- Comparisons

EntrySieve CompareNumber(const std::string& column, const char* comparison, double number) {
  if (!std::isfinite(number)) return unknown;
  char text[40];
  const size_t length = std::to_chars(text, text + sizeof text, number).ptr - text;
  // Without a number in the column this is false, and its opposite true.
  return {Join({column + comparison + std::string(text, length), column + " is not null"}, " and ")};
}

// Both ends belong to the range. An end at the limit of its type is open and gets no condition.
EntrySieve IsDuring(const std::string& column, TimeRange time) {
  std::vector<std::string> conditions;
  if (time.first != INT64_MIN) conditions.push_back(column + " >= " + QuoteSQLTime(time.first));
  if (time.last != INT64_MAX) conditions.push_back(column + " <= " + QuoteSQLTime(time.last));
  return {Join(conditions, " and ")};
}

// --- From parts to the whole

EntrySieve MeetsAll(const std::vector<EntrySieve>& parts) {
  std::vector<std::string> conditions;
  for (const EntrySieve& part : parts) {
    if (!part.condition.empty()) conditions.push_back(part.condition);
  }
  // A part without a condition can be left out of an "and", but it still counts for exactness when
  // it is unknown.
  return {Join(conditions, " and "), std::ranges::all_of(parts, &EntrySieve::isExact)};
}

EntrySieve MeetsAny(const std::vector<EntrySieve>& parts) {
  std::vector<std::string> conditions;
  for (const EntrySieve& part : parts) {
    // One part that lets all through decides the "or" for the rest, and its own flag tells whether
    // the filter really means all.
    if (part.condition.empty()) return part;
    conditions.push_back(part.condition);
  }
  return {Join(conditions, " or "), std::ranges::all_of(parts, &EntrySieve::isExact)};
}

EntrySieve MeetsNot(const EntrySieve& part) {
  // The opposite of a condition that is too wide is too narrow: if 3 and 9 became "between 3 and
  // 9", its "not" would drop entries with 5, which the filter wants.
  if (!part.isExact) return unknown;
  return {part.condition.empty() ? "1 = 0" : "not (" + part.condition + ")"};
}

// --- The filter

const std::string& GetComparedColumn(const FilterCondition& filter, const ServerColumns& columns) {
  if (filter.kind == Kind::IsRow) return columns.loadOrder;
  return filter.kind == Kind::During ? columns.time : columns.ofField[filter.field];
}

EntrySieve Compare(const FilterCondition& filter, const ServerColumns& columns) {
  const std::string& column = GetComparedColumn(filter, columns);
  if (column.empty()) return unknown;
  switch (filter.kind) {
    case Kind::HasItem:
      return IsOneOf(column,
                     FindRuns(filter.items->GetHighest(), [&](uint64_t item) { return filter.items->Contains(item); }),
                     columns.longestList);
    case Kind::IsRow:
      // Load order counts from 1, the places in `rows` from 0.
      return IsOneOf(column,
                     FindRuns(filter.rows->size(), [&](uint64_t loadOrder) { return (*filter.rows)[loadOrder - 1]; }),
                     columns.longestList);
    case Kind::During:
      return IsDuring(column, filter.time);
    case Kind::Above:
      return CompareNumber(column, " > ", filter.number);
    case Kind::AtLeast:
      return CompareNumber(column, " >= ", filter.number);
    case Kind::Below:
      return CompareNumber(column, " < ", filter.number);
    case Kind::AtMost:
      return CompareNumber(column, " <= ", filter.number);
    default:
      return unknown;
  }
}

}  // namespace

EntrySieve MakeEntrySieve(const FilterCondition& filter, const ServerColumns& columns) {
  std::vector<EntrySieve> parts;
  for (const FilterCondition& part : filter.parts) parts.push_back(MakeEntrySieve(part, columns));
  switch (filter.kind) {
    case Kind::Everything:
      return {};
    case Kind::Nothing:
      return {"1 = 0"};
    case Kind::All:
      return MeetsAll(parts);
    case Kind::Any:
      return MeetsAny(parts);
    case Kind::Not:
      return MeetsNot(parts[0]);
    default:
      return Compare(filter, columns);
  }
}

EntrySieve MakeEntrySieve(const std::vector<const FilterCondition*>& filters, const ServerColumns& columns) {
  if (filters.size() == 1) return MakeEntrySieve(*filters[0], columns);
  std::vector<EntrySieve> parts;
  for (const FilterCondition* filter : filters) parts.push_back(MakeEntrySieve(*filter, columns));
  // What passes meets at least one of the filters, but not necessarily each of them, so this is
  // not exact for any single one.
  return {MeetsAny(parts).condition, false};
}

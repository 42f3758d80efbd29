/*
 * Narrows lists of row numbers to the rows that meet a condition, and finds out beforehand which
 * rows can meet it at all. Filter shrinks a list in place and keeps its order; OR and NOT use set
 * operations on such lists, so the lists must come in sorted. FindRows and FindRanges look at
 * indices and file tables instead of cells, and may name too many rows, which Filter then sorts
 * out. No value from FindRows, or allRows from FindRanges, means that nothing could be ruled out.
 * The parts keep their buffers as members between calls, so one condition object can't filter two
 * lists at the same time.
 */
#include "engine/sql/condition_parts.h"

#include <algorithm>
#include <cmath>

#include "base/debug_output.h"
#include "engine/sql/cells.h"
#include "engine/tables/join_table.h"
#include "engine/tables/local_file_table.h"

using Type = KSQLConditionType;

// Leaves the rows for whose positions the test holds.
template <class Test>
static void KeepRowsWhere(RowNumbers& rows, Test test) {
  // The row is written without a branch and stays only if the test moves `kept` on: with rows 4,
  // 7, 9 and results 0, 1, 1, the 7 overwrites the 4 and 7, 9 remain. `kept` never passes i, so no
  // unread row is lost. The test gets the position in the old list, which is also the position in
  // the buffers that GetCells fills.
  size_t kept = 0;
  for (size_t i = 0; i < rows.size(); i++) {
    rows[kept] = rows[i];
    kept += test(i);
  }
  rows.resize(kept);
}

void ConstantCondition::Filter(RowNumbers& rows) {
  if (!value) rows.clear();
}

// An empty list says that no row can match; no value says that every row has to be looked at. The
// two must not be mixed up.
std::optional<RowNumbers> ConstantCondition::FindRows() {
  return value ? std::optional<RowNumbers>() : RowNumbers();
}

// --- Indices

namespace {

// The column of a file table from which a column of the table comes, if row r of one is row r of the other.
struct SourceColumn {
  LocalFileTable* table;
  colnum_t col;

  std::optional<RowNumbers> FindRows(const std::vector<int64_t>& values) const {
    auto rows = table->GetIndices().FindRows(col, values);
    if (rows) DebugLine(Debug::Queries, "Using the index on ", table->GetColumnName(col), " of ", table->GetName());
    return rows;
  }
};

// Goes down the left tables of nested joins. Left columns come first in a join and keep their
// numbers, so with a left table of 5 columns column 3 is searched further down and column 6 gives
// nothing. A join that drops or repeats left rows ends the search, because its row numbers no
// longer fit the file table.
std::optional<SourceColumn> FindSourceColumn(Table& table, colnum_t col) {
  if (table.IsLocal()) return SourceColumn{static_cast<LocalFileTable*>(&table), col};
  if (!table.IsJoin()) return {};
  auto& join = static_cast<JoinTable&>(table);
  if (!join.HasAllLeftRows() || col >= join.GetLeftTable().GetNumColumns()) return {};
  return FindSourceColumn(join.GetLeftTable(), col);
}

// The rows in which a joined column can hold something: those whose join column has a value of the joined table.
std::optional<RowNumbers> FindRowsWithPartner(Table& table, colnum_t col) {
  if (!table.IsJoin()) return {};
  auto& join = static_cast<JoinTable&>(table);
  if (!join.HasAllLeftRows()) return {};
  if (col < join.GetLeftTable().GetNumColumns()) return FindRowsWithPartner(join.GetLeftTable(), col);

  // From here on the column belongs to the right table. Its cells can be filled only where the
  // left join column has a value that the right table has too, so those values are looked up in an
  // index of the left side.
  auto source = FindSourceColumn(join.GetLeftTable(), join.GetLeftJoinColumn());
  Table& right = join.GetRightTable();
  // The lookup is tried only when the right table has at most an eighth of the rows: for 1000 rows
  // on the left, 125 on the right will do and 126 will not.
  if (!source || right.GetNumRows() > source->table->GetNumRows() / 8) return {};
  RowNumbers rows(right.GetNumRows());
  for (rownum_t row = 0; row < rows.size(); row++) rows[row] = row;
  std::vector<int64_t> values(rows.size());
  right.GetIntCells(rows, join.GetRightJoinColumn(), values.data());
  std::erase_if(values, [](int64_t value) { return value < 0; });  // they have no partner
  return source->FindRows(values);
}

RowRanges FindRangesOfValues(Table& table, colnum_t col, int64_t least, int64_t most) {
  auto source = FindSourceColumn(table, col);
  return source ? source->table->FindRanges(source->col, least, most) : allRows;
}

}  // namespace

// --- Comparisons

// Calls `use` with the comparison as a function, so that it is part of the loop over the rows.
template <class Use>
static void WithComparison(Type type, Use use) {
  // The switch runs once for a whole list, not once for each row. Each case passes a function of
  // its own type, so the loop inside `use` is compiled separately for it.
  switch (type) {
    case Type::GreaterOrEqual:
      return use([](auto a, auto b) { return a >= b; });
    case Type::LessOrEqual:
      return use([](auto a, auto b) { return a <= b; });
    case Type::Greater:
      return use([](auto a, auto b) { return a > b; });
    case Type::Less:
      return use([](auto a, auto b) { return a < b; });
    case Type::Equal:
      return use([](auto a, auto b) { return a == b; });
    default:
      // NotEqual: zero on either side never matches, so 3 != 5 holds but 0 != 5 does not. NOT (x =
      // 5) therefore differs from x != 5.
      return use([](auto a, auto b) { return (a != 0) & (b != 0) & (a != b); });
  }
}

// Goes through the same functions as the filters, so the rule about zero in NotEqual holds for two
// constants as well.
bool Compare(Type type, double left, double right) {
  bool holds = false;
  WithComparison(type, [&](auto compare) { holds = compare(left, right); });
  return holds;
}

template <class Value>
void ComparisonWithConstant<Value>::Filter(RowNumbers& rows) {
  GetCells(table, rows, col, values);
  if constexpr (std::is_same_v<Value, double>) {
    // Cuts off the fraction towards zero before comparing: 2.7 counts as 2 and -2.7 as -2.
    if (comparesWholeParts) std::ranges::transform(values, values.begin(), [](double v) { return std::trunc(v); });
  }
  WithComparison(type, [&](auto compare) {
    // A null is stored as an ordinary Value, which a comparison alone could accept. Testing for it
    // first makes a null cell fail with every type of comparison.
    KeepRowsWhere(rows, [&](size_t i) { return (values[i] != nullCell<Value>)&compare(values[i], constant); });
  });
}

template <class Value>
RowRanges ComparisonWithConstant<Value>::FindRanges() {
  if constexpr (std::is_same_v<Value, int64_t>) {
    if (type == Type::NotEqual) return allRows;
    bool isLeast = type == Type::GreaterOrEqual || type == Type::Greater;
    // The bounds are wider than the condition: x > 5 asks for 5 and above, and Equal gives only an
    // upper bound. That costs some rows more but loses none, as Filter tests exactly.
    return FindRangesOfValues(table, col, isLeast ? constant : INT64_MIN, isLeast ? INT64_MAX : constant);
  }
  return allRows;
}
// The bodies of the templates stand in this file, so other files can use only the types
// instantiated here.
template class ComparisonWithConstant<int64_t>;
template class ComparisonWithConstant<double>;

template <class Value>
void ComparisonOfColumns<Value>::Filter(RowNumbers& rows) {
  // Both columns are read as the same Value, and a row with a null on either side is dropped, even
  // when both are null.
  GetCells(table, rows, left, leftValues);
  GetCells(table, rows, right, rightValues);
  WithComparison(type, [&](auto compare) {
    KeepRowsWhere(rows, [&](size_t i) {
      return (leftValues[i] != nullCell<Value>)&(rightValues[i] != nullCell<Value>)&compare(leftValues[i],
                                                                                            rightValues[i]);
    });
  });
}
template class ComparisonOfColumns<int64_t>;
template class ComparisonOfColumns<double>;

void OneOf::Filter(RowNumbers& rows) {
  if (!isPrepared) Prepare();
  GetCells(table, rows, col, cells);
  // There is at least one value, as the constructor puts one in. After Prepare the first is the
  // lowest.
  const int64_t first = values[0];
  if (values.size() == 1) {
    KeepRowsWhere(rows, [&](size_t i) { return cells[i] == first; });
  } else if (!isValue.empty()) {
    KeepRowsWhere(rows, [&](size_t i) {
      // A cell below the lowest value wraps round to a huge number, so one test covers both ends:
      // with 100 as the lowest, 98 gives 2^64 - 2 and fails.
      uint64_t place = static_cast<uint64_t>(cells[i]) - static_cast<uint64_t>(first);
      return place < isValue.size() && isValue[place];
    });
  } else {
    KeepRowsWhere(rows, [&](size_t i) { return std::ranges::binary_search(values, cells[i]); });
  }
}

void OneOf::Prepare() {
  constexpr uint64_t largestDistance = 1 << 26;
  std::ranges::sort(values);
  isPrepared = true;
  // For 10, 12 and 15 the distance is 5, which makes six flags, of which 0, 2 and 5 are set.
  // Subtracting without signs keeps far apart values from overflowing. Beyond the limit isValue
  // stays empty, and Filter searches the sorted values instead.
  uint64_t distance = static_cast<uint64_t>(values.back()) - static_cast<uint64_t>(values[0]);
  if (distance > largestDistance) return;
  isValue.resize(distance + 1);
  for (int64_t value : values) isValue[value - values[0]] = true;
}

std::optional<RowNumbers> OneOf::FindRows() {
  auto source = FindSourceColumn(table, col);
  return source ? source->FindRows(values) : std::nullopt;
}

RowRanges OneOf::FindRanges() {
  // The values may still be unsorted, since only Filter calls Prepare; so this looks through all
  // of them.
  auto [least, most] = std::ranges::minmax(values);
  return FindRangesOfValues(table, col, least, most);
}

void NullTest::Filter(RowNumbers& rows) {
  auto test = [&]<class Value>(std::vector<Value>& values) {
    GetCells(table, rows, col, values);
    KeepRowsWhere(rows, [&](size_t i) { return (values[i] == nullCell<Value>) == isNull; });
  };
  // Integers and floats have different null values, so the type of the column decides which buffer
  // and which null the test uses.
  table.GetColumnType(col) == tct_float ? test(floats) : test(ints);
}

std::optional<RowNumbers> NullTest::FindRows() {
  // Only IS NOT NULL can be narrowed, to the rows with a partner in a join. A cell there may still
  // be null.
  return isNull ? std::nullopt : FindRowsWithPartner(table, col);
}

// --- Conditions made of others

void AndCondition::Filter(RowNumbers& rows) {
  // Each part sees only what the parts before it left, so their order changes the effort but not
  // the result.
  for (auto& part : parts) {
    if (!rows.empty()) part->Filter(rows);
  }
}

std::optional<RowNumbers> AndCondition::FindRows() {
  // The lists are not intersected. Every match of the whole condition is in each of them, so the
  // shortest will do, and Filter tests the other parts.
  std::optional<RowNumbers> fewest;
  for (auto& part : parts) {
    auto rows = part->FindRows();
    if (rows && (!fewest || rows->size() < fewest->size())) fewest = std::move(rows);
  }
  return fewest;
}

RowRanges AndCondition::FindRanges() {
  RowRanges ranges = allRows;
  for (auto& part : parts) ranges = Intersect(ranges, part->FindRanges());
  return ranges;
}

// Each part sees the rows that match no part before it.
void OrCondition::Filter(RowNumbers& rows) {
  rest.swap(rows);
  rows.clear();
  for (auto& part : parts) {
    if (rest.empty()) break;
    // With rows 1 to 5 and a first part that matches 2 and 4, the second sees 1, 3 and 5; if it
    // matches 3, the result is 2, 3, 4. Filter destroys its list, hence the copy. `found` and the
    // rows already collected have none in common, so merging makes no duplicates and keeps the
    // order.
    found = rest;
    part->Filter(found);
    if (found.empty()) continue;
    buffer.clear();
    std::ranges::set_difference(rest, found, std::back_inserter(buffer));
    rest.swap(buffer);
    buffer.clear();
    std::ranges::merge(rows, found, std::back_inserter(buffer));
    rows.swap(buffer);
  }
}

void NotCondition::Filter(RowNumbers& rows) {
  // Keeps whatever the part rejects, nulls too: NOT (x < 5) leaves rows in which x is null, while
  // x >= 5 drops them.
  all = rows;
  part->Filter(rows);
  found.swap(rows);
  rows.clear();
  std::ranges::set_difference(all, found, std::back_inserter(rows));
}

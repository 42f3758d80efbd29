/*
 * Computes the columns of a query's result, group by group. MakeResultColumn checks that a value
 * suits its target column and picks the class that gathers it; the caller then passes batches of
 * rows with their group numbers to Add, and Write puts one cell per group into the target. Between
 * batches the classes keep their state in vectors, indexed by group or sorted by it, which grow as
 * groups appear. Write fills up groups that got no rows and empties these vectors, so that
 * numbering can start again at 0. The columns refer to the source table, which must outlive them.
 */
#include "engine/sql/result_column.h"

#include <algorithm>
#include <bit>
#include <unordered_map>

#include "base/errors.h"
#include "engine/items/integer_lists.h"
#include "engine/items/item_nums.h"
#include "engine/sql/cells.h"

namespace {

using Operator = KSQLAggregationOperator;

// Cells of 8 and 16 bits have no null.
bool FitsInto(const TableColumn& column, int64_t value) {
  if (value == nullInt) return column.integerBytes >= 4 || column.autoIncrement;
  if (column.integerBytes == 8) return true;
  // One byte gives the limit 128, so -128 to 127 fit; four bytes end at 2147483646. Eight bytes
  // must have returned before this, as a shift by 63 does not fit into int64_t.
  int64_t limit = int64_t{1} << (8 * column.integerBytes - 1);
  return value >= -limit && value < limit - (column.integerBytes == 4);  // the highest one is null there
}

// The one way whole numbers reach the target. A float column gets its own null in place of
// nullInt; an integer column that cannot hold the value raises an error rather than cutting it
// off.
void WriteNumber(LocalFileTable& target, rownum_t row, colnum_t col, int64_t value) {
  const TableColumn& column = target.GetColumn(col);
  if (column.type == tct_float)
    return target.SetFloatCell(row, col, value == nullInt ? nullFloat : static_cast<double>(value));
  if (!FitsInto(column, value))
    throw Error("$lang_messages.ERROR_KSQL_NUMBER_TOO_LARGE",
                {value == nullInt ? "NULL" : std::to_string(value), column.name, target.GetName()});
  target.SetIntCell(row, col, value);
}

void WriteNumber(LocalFileTable& target, rownum_t row, colnum_t col, double value) {
  target.SetFloatCell(row, col, value);
}

// Needs no rows: the number of groups given to Write decides how many cells get the value.
class ConstantColumn final : public ResultColumn {
 public:
  explicit ConstantColumn(int64_t value) : value(value) {}
  void Add(std::span<const rownum_t>, std::span<const uint32_t>) override {}
  void Write(LocalFileTable& target, colnum_t col, rownum_t firstRow, uint32_t numGroups) override {
    for (uint32_t group = 0; group < numGroups; group++) WriteNumber(target, firstRow + group, col, value);
  }

 private:
  const int64_t value;
};

// The number of rows in each group; with a column, of those that have a value there.
class CountColumn final : public ResultColumn {
 public:
  CountColumn(Table& source, colnum_t sourceCol) : source(source), sourceCol(sourceCol) {}

  void Add(std::span<const rownum_t> rows, std::span<const uint32_t> groups) override {
    // Without a column, as in count(*), each row counts and no cells are read.
    if (sourceCol == noColumn) return Count(groups, [](size_t) { return true; });
    auto countValues = [&]<class Value>(std::vector<Value>& cells) {
      GetCells(source, rows, sourceCol, cells);
      Count(groups, [&](size_t i) { return cells[i] != nullCell<Value>; });
    };
    // The vector passed in fixes the type of Value, and with it which null is compared. Both
    // vectors are members so that their memory serves the next batch again.
    source.GetColumnType(sourceCol) == tct_float ? countValues(floats) : countValues(ints);
  }
  void Write(LocalFileTable& target, colnum_t col, rownum_t firstRow, uint32_t numGroups) override {
    // Groups behind the last one seen by Add get the count 0.
    counts.resize(numGroups);
    for (uint32_t group = 0; group < numGroups; group++) WriteNumber(target, firstRow + group, col, counts[group]);
    counts.clear();
  }

 private:
  template <class Test>
  void Count(std::span<const uint32_t> groups, Test isCounted) {
    for (size_t i = 0; i < groups.size(); i++) {
      // Grows for rows that are not counted too, so a group with nothing but nulls has the count
      // 0.
      if (groups[i] >= counts.size()) counts.resize(groups[i] + 1);
      counts[groups[i]] += isCounted(i);
    }
  }

  Table& source;
  const colnum_t sourceCol;
  std::vector<int64_t> counts;
  std::vector<int64_t> ints;
  std::vector<double> floats;
};

// Raises instead of wrapping round, since signed overflow is undefined in C++ and a wrapped sum
// would look like a valid result.
int64_t Add(int64_t a, int64_t b) {
  int64_t sum;
  if (__builtin_add_overflow(a, b, &sum)) throw Error("$lang_messages.ERROR_KSQL_SUM_TOO_LARGE");
  return sum;
}
double Add(double a, double b) {
  return a + b;
}

// The sum, the largest or the smallest number of each group, or that of its first row. Nulls do not count. A group that
// has nothing else has the sum 0, and no largest or smallest number.
template <class Value>
class NumberColumn : public ResultColumn {
 public:
  NumberColumn(Table& source, colnum_t sourceCol, Operator aggregationOperator)
      : source(source), sourceCol(sourceCol), aggregationOperator(aggregationOperator) {}

  void Add(std::span<const rownum_t> rows, std::span<const uint32_t> groups) override {
    GetCells(source, rows, sourceCol, cells);
    switch (aggregationOperator) {
      case Operator::None:
        for (size_t i = 0; i < rows.size(); i++) {
          // Works because groups appear in the order of their numbers: group n is new exactly when
          // n results exist. With groups 0, 0, 1, 0, 2, the cells 0, 2 and 4 are taken. The first
          // cell is kept even when it is null.
          if (groups[i] == results.size()) results.push_back(cells[i]);
        }
        break;
      case Operator::Sum:
        // The qualified name is needed because the member Add hides the functions for two numbers.
        return Combine(groups, 0, [](Value a, Value b) { return ::Add(a, b); });
      case Operator::Max:
        // Null stands for "nothing yet" and is replaced by the first value: the cells null, 3, 7
        // lead from null to 3 and then to 7. Without that test, null would take part in the
        // comparison as a number.
        return Combine(groups, nullCell<Value>,
                       [](Value a, Value b) { return a == nullCell<Value> ? b : std::max(a, b); });
      // This is Min. MakeResultColumn builds other classes for Count, CountDistinct and Set, and
      // FindResultValues refuses Avg.
      default:
        return Combine(groups, nullCell<Value>,
                       [](Value a, Value b) { return a == nullCell<Value> ? b : std::min(a, b); });
    }
  }

  void Write(LocalFileTable& target, colnum_t col, rownum_t firstRow, uint32_t numGroups) override {
    // Groups without rows get the same start value that Combine gives to groups with nothing but
    // nulls. Under None they become null, which a target column of one or two bytes refuses.
    results.resize(numGroups, aggregationOperator == Operator::Sum ? 0 : nullCell<Value>);
    for (uint32_t group = 0; group < numGroups; group++) WriteNumber(target, firstRow + group, col, results[group]);
    results.clear();
  }

 protected:
  Table& source;
  const colnum_t sourceCol;
  std::vector<Value> results;

 private:
  // Folds the cells that are not null into the results of their groups. Cells must hold the
  // current batch, cells[i] belonging to groups[i]; new groups begin with start, which remains
  // when no value follows.
  template <class Combination>
  void Combine(std::span<const uint32_t> groups, Value start, Combination combine) {
    for (size_t i = 0; i < groups.size(); i++) {
      if (groups[i] >= results.size()) results.resize(groups[i] + 1, start);
      if (cells[i] != nullCell<Value>) results[groups[i]] = combine(results[groups[i]], cells[i]);
    }
  }

  const Operator aggregationOperator;
  std::vector<Value> cells;
};

// The target has its own numbers for the items.
class ItemTextColumn final : public NumberColumn<int64_t> {
 public:
  using NumberColumn::NumberColumn;

  // Replaces the item numbers of the source by those of the target, going through the text, and
  // leaves the writing to the base class. Numbers of 0 and below are passed on unchanged.
  void Write(LocalFileTable& target, colnum_t col, rownum_t firstRow, uint32_t numGroups) override {
    ItemNums& items = source.GetColumnItemNums(sourceCol);
    for (int64_t& itemnum : results) {
      if (itemnum <= 0) continue;
      // A new entry starts as 0, and stays so when the source has no text for the number. Either
      // way the text is looked up once per number.
      auto [known, isNew] = targetNumbers.try_emplace(itemnum);
      const char* text = isNew ? items.GetItemFromNum(static_cast<uint32_t>(itemnum)) : nullptr;
      if (text) known->second = target.GetColumnItemNums(col).GetNumFromItem(text, true);
      itemnum = known->second;
    }
    NumberColumn::Write(target, col, firstRow, numGroups);
  }

 private:
  // From source number to target number. It is kept after Write, unlike the results, so one object
  // must stay with one target column.
  std::unordered_map<int64_t, uint32_t> targetNumbers;
};

// The distinct values of each group, as a set or counted. Of a column of sets, it takes the values in them.
class DistinctColumn final : public ResultColumn {
 public:
  DistinctColumn(Table& source, colnum_t sourceCol, bool isCounted)
      : source(source), sourceCol(sourceCol), isCounted(isCounted) {}

  void Add(std::span<const rownum_t> rows, std::span<const uint32_t> groups) override {
    // A set brings several values per row, so it is read through its list; the other types are
    // read as a batch of cells.
    if (source.GetColumnType(sourceCol) == tct_set) {
      for (size_t i = 0; i < rows.size(); i++) AddSet(rows[i], groups[i]);
    } else if (source.GetColumnType(sourceCol) == tct_float) {
      GetCells(source, rows, sourceCol, floats);
      for (size_t i = 0; i < rows.size(); i++) {
        // There are two zeros.
        if (floats[i] != nullFloat) AddValue(groups[i], GetNumber(std::bit_cast<int64_t>(floats[i] + 0.0)));
      }
    } else {
      GetCells(source, rows, sourceCol, cells);
      for (size_t i = 0; i < rows.size(); i++) {
        if (cells[i] != nullInt) AddValue(groups[i], GetNumber(cells[i]));
      }
    }
    // Sorting again is put off until the values have doubled, which keeps its cost in proportion.
    // If 5,000,000 values shrink to 3,000,000, the next time is above 6,000,000; if they shrink to
    // 1,000,000, the limit stays at 4,194,304.
    if (values.size() > mostValues) {
      RemoveRepetitions();
      mostValues = std::max(mostValues, 2 * values.size());
    }
  }

  void Write(LocalFileTable& target, colnum_t col, rownum_t firstRow, uint32_t numGroups) override {
    // Must come before the loop, which relies on the values being sorted by group and free of
    // repetitions.
    RemoveRepetitions();
    std::vector<int32_t> valuesOfGroup;
    auto next = values.begin();
    for (uint32_t group = 0; group < numGroups; group++) {
      valuesOfGroup.clear();
      // The cast drops the group from the upper half. next only moves forward, so one pass serves
      // all groups, and a group without values leaves it where it is.
      for (; next != values.end() && *next >> 32 == group; ++next) valuesOfGroup.push_back(static_cast<int32_t>(*next));
      if (isCounted) {
        WriteNumber(target, firstRow + group, col, static_cast<int64_t>(valuesOfGroup.size()));
      } else if (!valuesOfGroup.empty()) {
        target.SetIntCell(firstRow + group, col, target.AddSet(col, valuesOfGroup));
      }
    }
    values.clear();
  }

 private:
  void AddSet(rownum_t row, uint32_t group) {
    uint32_t listnum = source.GetSetCellListNum(row, sourceCol);
    // Such a cell has no list to walk through.
    if (listnum == 0) return;
    IntegerLists& lists = source.GetSetColumnIntegerLists(sourceCol);
    IntegerLists::Cursor cursor;
    int32_t value = lists.GetFirst(listnum, cursor);
    for (; value != IntegerLists::endOfList; value = lists.GetNext(cursor)) AddValue(group, value);
  }

  // The group in the upper 32 bits makes sorting order the values by group first: group 2 with
  // number 7 becomes 2 * 2^32 + 7.
  void AddValue(uint32_t group, uint32_t number) { values.push_back(uint64_t{group} << 32 | number); }

  // The value itself if a set can hold it. For counting, others get the numbers behind.
  uint32_t GetNumber(int64_t value) {
    constexpr int64_t end = IntegerLists::endOfList;
    if (value >= 0 && value < end) return static_cast<uint32_t>(value);
    if (!isCounted)
      throw Error("$lang_messages.ERROR_KSQL_SET_OF_VALUES", {source.GetColumnName(sourceCol), source.GetName()});
    // The first such value gets the number end, the next one end + 1, and a repeated one keeps its
    // number. They cannot meet the values that stand for themselves, which lie below end. A set
    // could not hold these numbers, hence the error above.
    return numberOfValue.try_emplace(value, end + numberOfValue.size()).first->second;
  }

  void RemoveRepetitions() {
    std::ranges::sort(values);
    values.erase(std::unique(values.begin(), values.end()), values.end());
  }

  Table& source;
  const colnum_t sourceCol;
  const bool isCounted;
  std::vector<uint64_t> values;  // the group and the number of the value
  size_t mostValues = 4 << 20;   // then those that repeat themselves are removed
  std::unordered_map<int64_t, uint32_t> numberOfValue;
  std::vector<int64_t> cells;
  std::vector<double> floats;
};

// Between tables that have texts of their own.
bool CopiesTexts(Table& source, const ResultValue& value, LocalFileTable& target, colnum_t col) {
  const bool isCopy = value.source != noColumn && value.aggregationOperator == Operator::None;
  return isCopy && source.GetColumnType(value.source) == tct_custom_itemnum &&
         target.GetColumnType(col) == tct_custom_itemnum;
}

// Checks two things: that source and target mean the same, unless texts are copied, and that the
// target's type can hold the result.
void CheckTypes(Table& source, const ResultValue& value, LocalFileTable& target, colnum_t col) {
  const TableColumnType type = GetResultType(source, value);
  const TableColumn& column = target.GetColumn(col);
  TableColumn selected = MakeColumn(std::to_string(value.constant), "int64");
  if (value.source != noColumn) selected = source.GetColumn(value.source);
  // This changes only what is compared for meaning and named in the error. The check of the type
  // below uses the real result type, so the sum of a float column still needs a float column.
  if (value.aggregationOperator != Operator::None) selected.SetType("int64");
  if (!CopiesTexts(source, value, target, col)) Table::RequireSameMeaning(source.GetDatabase(), selected, column);
  // Whole numbers can also be written as floats.
  if (type == tct_int ? column.type != tct_set : column.type == type) return;
  throw Error("$lang_messages.ERROR_KSQL_COLUMN_TYPES", {selected.name, TableColumn{.type = type}.GetTypeName(),
                                                         column.name, target.GetName(), column.GetTypeName()});
}

}  // namespace

// Counts come first because they are whole numbers whatever the column holds. Other columns than
// sets and floats, those of items among them, give tct_int, as their cells are read as numbers.
TableColumnType GetResultType(Table& source, const ResultValue& value) {
  const bool isCount =
      value.aggregationOperator == Operator::Count || value.aggregationOperator == Operator::CountDistinct;
  if (value.source == noColumn || isCount) return tct_int;
  if (value.aggregationOperator == Operator::Set) return tct_set;
  TableColumnType type = source.GetColumnType(value.source);
  if (type == tct_set) return value.aggregationOperator == Operator::None ? tct_set : tct_int;
  return type == tct_float ? tct_float : tct_int;
}

std::unique_ptr<ResultColumn> MakeResultColumn(const ResultValue& value, Table& source, LocalFileTable& target,
                                               colnum_t col) {
  CheckTypes(source, value, target, col);
  const bool isCountedDistinct = value.aggregationOperator == Operator::CountDistinct;
  // Must come before the test for a constant, since count(*) has no source column either.
  if (value.aggregationOperator == Operator::Count) return std::make_unique<CountColumn>(source, value.source);
  if (value.source == noColumn) return std::make_unique<ConstantColumn>(value.constant);
  // Also serves a set column selected without an operator: each group then gets the union of the
  // sets in its rows.
  if (isCountedDistinct || GetResultType(source, value) == tct_set)
    return std::make_unique<DistinctColumn>(source, value.source, isCountedDistinct);
  if (GetResultType(source, value) == tct_float)
    return std::make_unique<NumberColumn<double>>(source, value.source, value.aggregationOperator);
  if (CopiesTexts(source, value, target, col))
    return std::make_unique<ItemTextColumn>(source, value.source, value.aggregationOperator);
  return std::make_unique<NumberColumn<int64_t>>(source, value.source, value.aggregationOperator);
}

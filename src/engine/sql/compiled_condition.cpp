/*
 * Turns a parsed condition into a tree of objects that filter row numbers, with names, texts and
 * constants resolved once instead of for each row. Compiler walks the parsed tree, pushes "not"
 * down to the leaves and joins equalities on one column. FindRows and FindRanges only rule rows
 * out and may leave too many; Filter decides exactly, from the cells of the rows it is given. Row
 * numbers have to ascend throughout, as OrCondition relies on it. Many conditions keep buffers
 * between calls, so one object serves one caller at a time.
 */
#include "engine/sql/compiled_condition.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/log_dates.h"
#include "engine/items/database_files.h"
#include "engine/sql/cells.h"
#include "engine/sql/ksql_tables.h"
#include "engine/tables/local_file_table.h"

namespace {

using Type = KSQLConditionType;
using RowNumbers = std::vector<rownum_t>;

class ConstantCondition final : public CompiledCondition {
 public:
  ConstantCondition(Table& table, bool value) : CompiledCondition(table), value(value) {}
  void Filter(RowNumbers& rows) override {
    if (!value) rows.clear();
  }

 private:
  const bool value;
};

// Value is int64_t, or double for floats and for constants that are no whole numbers.
template <class Value>
class ComparisonWithConstant final : public CompiledCondition {
 public:
  ComparisonWithConstant(Table& table, colnum_t col, Type type, Value constant)
      : CompiledCondition(table), col(col), type(type), constant(constant) {}
  void Filter(RowNumbers& rows) override;
  RowRanges FindRanges() override;

 private:
  const colnum_t col;
  const Type type;
  const Value constant;
  std::vector<Value> values;
};

// Value is int64_t only when both columns are integers. Otherwise both are read as floats, so that
// the two sides share one kind of null.
template <class Value>
class ComparisonOfColumns final : public CompiledCondition {
 public:
  ComparisonOfColumns(Table& table, colnum_t left, Type type, colnum_t right)
      : CompiledCondition(table), left(left), right(right), type(type) {}
  void Filter(RowNumbers& rows) override;

 private:
  const colnum_t left, right;
  const Type type;
  std::vector<Value> leftValues, rightValues;
};

// Holds when the column has one of the values, or when it has another one. There is no "in", so people write long
// lists: page = 'a' or page = 'b' ...
class OneOf final : public CompiledCondition {
 public:
  OneOf(Table& table, colnum_t col, int64_t value, bool isWanted)
      : CompiledCondition(table), col(col), isWanted(isWanted), values{value} {}
  // Takes over the values of another one. Before the first use.
  void Add(const OneOf& other) { values.insert(values.end(), other.values.begin(), other.values.end()); }
  void Filter(RowNumbers& rows) override;
  std::optional<RowNumbers> FindRows() override;
  RowRanges FindRanges() override;

  const colnum_t col;
  const bool isWanted;

 private:
  void Prepare();

  std::vector<int64_t> values;
  std::vector<bool> isValue;  // for the lowest value and those above it; empty when they lie too far apart
  bool isPrepared = false;
  std::vector<int64_t> cells;
};

class NullTest final : public CompiledCondition {
 public:
  NullTest(Table& table, colnum_t col, bool isNull) : CompiledCondition(table), col(col), isNull(isNull) {}
  void Filter(RowNumbers& rows) override;

 private:
  const colnum_t col;
  const bool isNull;
  std::vector<int64_t> ints;
  std::vector<double> floats;
};

using ConditionParts = std::vector<std::unique_ptr<CompiledCondition>>;

class AndCondition final : public CompiledCondition {
 public:
  AndCondition(Table& table, ConditionParts parts) : CompiledCondition(table), parts(std::move(parts)) {}
  void Filter(RowNumbers& rows) override;
  std::optional<RowNumbers> FindRows() override;
  RowRanges FindRanges() override;

 private:
  ConditionParts parts;
};

class OrCondition final : public CompiledCondition {
 public:
  OrCondition(Table& table, ConditionParts parts) : CompiledCondition(table), parts(std::move(parts)) {}
  void Filter(RowNumbers& rows) override;

 private:
  ConditionParts parts;
  // The rows without a match so far, those that the current part matches, and room for results
  // that cannot be written in place.
  RowNumbers rest, found, buffer;
};

}  // namespace

// Leaves the rows for whose positions the test holds.
template <class Test>
static void KeepRowsWhere(RowNumbers& rows, Test test) {
  // Each row goes to the next free place, and only a match moves that place on, without a branch.
  // With rows 3, 5, 9 and matches at 0 and 2, the 5 lands in place 1, the 9 overwrites it, and 3,
  // 9 remain. The test has to give 0 or 1.
  size_t kept = 0;
  for (size_t i = 0; i < rows.size(); i++) {
    rows[kept] = rows[i];
    kept += test(i);
  }
  rows.resize(kept);
}

// The rows outside of these ranges hold no value from `least` to `most`.
static RowRanges FindRangesOfValues(Table& table, colnum_t col, int64_t least, int64_t most) {
  LocalFileTable* source = table.FindFileTable(col);
  return source ? source->FindRanges(col, least, most) : allRows;
}

// --- Comparisons

// Calls `use` with the comparison as a function, so that it is part of the loop over the rows.
template <class Use>
static void WithComparison(Type type, Use use) {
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
      return use([](auto a, auto b) { return a != b; });
  }
}

// Whether a comparison holds between two values that are not null.
static bool Compare(Type type, double left, double right) {
  bool holds = false;
  WithComparison(type, [&](auto compare) { holds = compare(left, right); });
  return holds;
}

template <class Value>
void ComparisonWithConstant<Value>::Filter(RowNumbers& rows) {
  GetCells(table, rows, col, values);
  WithComparison(type, [&](auto compare) {
    KeepRowsWhere(rows, [&](size_t i) {
      // To the comparison null is a value like others and would pass a != 5, so it is excluded
      // separately. The & evaluates both sides, which spares a branch.
      const bool isSet = values[i] != nullCell<Value>;
      const bool fits = compare(values[i], constant);
      return isSet & fits;
    });
  });
}

template <class Value>
RowRanges ComparisonWithConstant<Value>::FindRanges() {
  if constexpr (std::is_same_v<Value, int64_t>) {
    // Whole numbers come here only with an order, as equality becomes a OneOf; for NotEqual this
    // range would cut off matches. a > 5 asks for 5 and above, and Filter removes the fives.
    bool isLeast = type == Type::GreaterOrEqual || type == Type::Greater;
    return FindRangesOfValues(table, col, isLeast ? constant : INT64_MIN, isLeast ? INT64_MAX : constant);
  }
  return allRows;
}

template <class Value>
void ComparisonOfColumns<Value>::Filter(RowNumbers& rows) {
  GetCells(table, rows, left, leftValues);
  GetCells(table, rows, right, rightValues);
  WithComparison(type, [&](auto compare) {
    KeepRowsWhere(rows, [&](size_t i) {
      const bool isLeftSet = leftValues[i] != nullCell<Value>;
      const bool isRightSet = rightValues[i] != nullCell<Value>;
      const bool fits = compare(leftValues[i], rightValues[i]);
      return isLeftSet & isRightSet & fits;
    });
  });
}

void OneOf::Filter(RowNumbers& rows) {
  // Waits until the first use because Add may still bring values before it. Sorting puts the
  // lowest at values[0], which the code below needs.
  if (!isPrepared) Prepare();
  GetCells(table, rows, col, cells);
  auto keep = [&](auto isAmongValues) {
    KeepRowsWhere(rows, [&](size_t i) { return (isAmongValues(cells[i]) == isWanted) & (cells[i] != nullInt); });
  };
  const int64_t first = values[0];
  if (values.size() == 1) {
    keep([&](int64_t cell) { return cell == first; });
  } else if (!isValue.empty()) {
    keep([&](int64_t cell) {
      // With the values 5 and 7, isValue is 1, 0, 1: cell 6 has place 1 and fails, cell 7 has
      // place 2 and fits. Cell 4 wraps round to the largest uint64_t, so one test covers both
      // ends.
      const uint64_t place = static_cast<uint64_t>(cell) - static_cast<uint64_t>(first);
      return place < isValue.size() && isValue[place];
    });
  } else {
    keep([&](int64_t cell) { return std::ranges::binary_search(values, cell); });
  }
}

void OneOf::Prepare() {
  // At one bit for each number in between, this takes about 8 MB at most. Values that spread wider
  // are only sorted, for the binary search.
  constexpr uint64_t largestDistance = 1 << 26;
  std::ranges::sort(values);
  isPrepared = true;
  // Unsigned, because the signed difference could overflow, as from INT64_MIN to INT64_MAX.
  uint64_t distance = static_cast<uint64_t>(values.back()) - static_cast<uint64_t>(values[0]);
  if (distance > largestDistance) return;
  isValue.resize(distance + 1);
  for (int64_t value : values) isValue[value - values[0]] = true;
}

std::optional<RowNumbers> OneOf::FindRows() {
  // An index finds the rows that have given values. For unwanted values those would be just the
  // rows that do not match.
  LocalFileTable* source = isWanted ? table.FindFileTable(col) : nullptr;
  auto rows = source ? source->GetIndices().FindRows(col, values) : std::nullopt;
  if (rows) DebugLine(Debug::Queries, "Using the index on ", table.GetColumnName(col), " of ", source->GetName());
  return rows;
}

RowRanges OneOf::FindRanges() {
  if (!isWanted) return allRows;
  // Looks at all values, as Prepare may not have sorted them yet. For 5 and 900, rows with 6 can
  // lie within the ranges, too.
  auto [least, most] = std::ranges::minmax(values);
  return FindRangesOfValues(table, col, least, most);
}

void NullTest::Filter(RowNumbers& rows) {
  // Null has a value of its own for floats, so a float column must be read as floats. Comparing
  // with isNull serves both "is null" and "is not null".
  auto test = [&]<class Value>(std::vector<Value>& values) {
    GetCells(table, rows, col, values);
    KeepRowsWhere(rows, [&](size_t i) { return (values[i] == nullCell<Value>) == isNull; });
  };
  table.GetColumnType(col) == tct_float ? test(floats) : test(ints);
}

// --- Conditions made of others

void AndCondition::Filter(RowNumbers& rows) {
  for (auto& part : parts) {
    if (!rows.empty()) part->Filter(rows);
  }
}

// A row that matches the whole matches each part, so the rows of any one part include all matches.
// The shortest list is therefore enough, and Filter removes what the other parts refuse.
std::optional<RowNumbers> AndCondition::FindRows() {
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
    // A copy, because the part shortens it while rest is still needed below.
    found = rest;
    part->Filter(found);
    if (found.empty()) continue;
    buffer.clear();
    // This and the merge need ascending rows, which Filter preserves. Say the first part takes 2
    // and 4 from rows 1 to 5: rest becomes 1, 3, 5. If the second takes 3, the merge gives 2, 3,
    // 4. No row comes twice, as found leaves rest.
    std::ranges::set_difference(rest, found, std::back_inserter(buffer));
    rest.swap(buffer);
    buffer.clear();
    std::ranges::merge(rows, found, std::back_inserter(buffer));
    rows.swap(buffer);
  }
}

// --- Making a condition for a table

namespace {

// The field whole counts only if isWhole is set, exact in either case.
struct Number {
  bool isWhole = true;
  int64_t whole = 0;
  double exact = 0;
};

// A number, or a date and time as seconds since 1970: 2010-03-01 12:00:00 or 01/Mar/2010 12:00:00.
std::optional<Number> ReadNumber(std::string_view text) {
  const char* end = text.data() + text.size();
  Number number;
  auto read = [&](auto& value) {
    auto [stop, error] = std::from_chars(text.data(), end, value);
    return stop == end && error == std::errc();
  };
  // The integer that stands for null must not become a whole constant, or OneOf would hold null as
  // a value. Like integers too large for int64_t, it is read as a float below.
  if (read(number.whole) && number.whole != nullInt) {
    number.exact = static_cast<double>(number.whole);
    return number;
  }
  if (read(number.exact) && std::isfinite(number.exact)) {
    number.isWhole = false;
    return number;
  }

  // 2010-03-01 has a dash before the space, 01/Mar/2010 has none. Without a space all of the text
  // is taken as the date, and the time is empty; min keeps npos away from substr.
  const size_t space = std::min(text.find(' '), text.size());
  const char* dateFormat = text.find('-') < space ? "yyyy-mm-dd" : "dd/mmm/yyyy";
  auto date = ParseLogDate(text.substr(0, space), ParseDateFormatName(dateFormat));
  auto time = ParseLogTime(text.substr(std::min(space + 1, text.size())), ParseTimeFormatName("hh:mm:ss"));
  if (IsCorrupt(date) || IsCorrupt(time)) return {};
  number.whole = ParseDateTimeToEpoch(std::string(date) + " " + time.c_str());
  number.exact = static_cast<double>(number.whole);
  return number;
}

// With its sides exchanged.
Type Mirror(Type type) {
  // 5 < a has to become a > 5, not a >= 5. Equality reads the same from both sides.
  switch (type) {
    case Type::GreaterOrEqual:
      return Type::LessOrEqual;
    case Type::LessOrEqual:
      return Type::GreaterOrEqual;
    case Type::Greater:
      return Type::Less;
    case Type::Less:
      return Type::Greater;
    default:
      return type;
  }
}

// What holds where the comparison does not, and no side is null.
Type Negate(Type type) {
  // Unlike Mirror this changes the result: a < 5 becomes a >= 5, so the 5 itself changes sides.
  switch (type) {
    case Type::GreaterOrEqual:
      return Type::Less;
    case Type::LessOrEqual:
      return Type::Greater;
    case Type::Greater:
      return Type::LessOrEqual;
    case Type::Less:
      return Type::GreaterOrEqual;
    case Type::Equal:
      return Type::NotEqual;
    default:
      return Type::Equal;
  }
}

// "not" moves down to the comparisons: not (a = 1 or b < 2) is a != 1 and b >= 2. A comparison with null holds neither
// way, as SQL wants it.
class Compiler {
 public:
  explicit Compiler(Table& table) : table(table) {}

  // Each "not" flips isNegated, which travels down and picks the opposite at the leaves; two of
  // them cancel out. So there is no object for "not", which would let nulls through by reversing a
  // failed comparison.
  std::unique_ptr<CompiledCondition> Compile(const KSQLCondition& condition, bool isNegated) {
    switch (condition.type) {
      case Type::True:
        return Make<ConstantCondition>(!isNegated);
      case Type::And:
      case Type::Or:
        return CompileList(condition, isNegated);
      case Type::Not:
        return Compile(condition.parts[0], !isNegated);
      case Type::IsNull:
        return Make<NullTest>(FindColumn(condition.left), !isNegated);
      default:
        return CompileComparison(condition, isNegated ? Negate(condition.type) : condition.type);
    }
  }

 private:
  template <class Condition, class... Arguments>
  std::unique_ptr<CompiledCondition> Make(Arguments&&... arguments) {
    return std::make_unique<Condition>(table, std::forward<Arguments>(arguments)...);
  }

  std::unique_ptr<CompiledCondition> CompileList(const KSQLCondition& condition, bool isNegated) {
    // A negated "or" is the "and" of its negated parts, and the other way round.
    const bool isAnd = (condition.type == Type::And) != isNegated;
    ConditionParts parts;
    for (const KSQLCondition& part : condition.parts) {
      auto compiled = Compile(part, isNegated);
      // a = 1 or a = 2 ends as one OneOf with both values; negated, it is one with isWanted false.
      // A nested list that shrank to a OneOf is taken in whole.
      if (!AddToOneOf(parts, *compiled, !isAnd)) parts.push_back(std::move(compiled));
    }
    if (parts.size() == 1) return std::move(parts[0]);
    return isAnd ? Make<AndCondition>(std::move(parts)) : Make<OrCondition>(std::move(parts));
  }

  // page = 5 or page = 7, and page != 5 and page != 7
  static bool AddToOneOf(const ConditionParts& parts, CompiledCondition& compiled, bool isWanted) {
    auto* added = dynamic_cast<OneOf*>(&compiled);
    // a = 1 and a = 2 must stay apart, since joined they would accept either value. Likewise a !=
    // 1 or a != 2 holds for every value, but joined it would refuse both.
    if (!added || added->isWanted != isWanted) return false;
    for (const auto& part : parts) {
      auto* oneOf = dynamic_cast<OneOf*>(part.get());
      if (!oneOf || oneOf->col != added->col || oneOf->isWanted != isWanted) continue;
      oneOf->Add(*added);
      return true;
    }
    return false;
  }

  std::unique_ptr<CompiledCondition> CompileComparison(const KSQLCondition& condition, Type type) {
    const KSQLOperand &left = condition.left, &right = condition.right;
    const bool leftIsColumn = left.kind == KSQLOperand::Kind::Column;
    const bool rightIsColumn = right.kind == KSQLOperand::Kind::Column;
    if (leftIsColumn && rightIsColumn) return CompareColumns(FindColumn(left), type, FindColumn(right));
    if (leftIsColumn) return CompareWithConstant(FindColumn(left), type, right);
    if (rightIsColumn) return CompareWithConstant(FindColumn(right), Mirror(type), left);
    if (left.kind == KSQLOperand::Kind::Text || right.kind == KSQLOperand::Kind::Text)
      throw Error("$lang_messages.ERROR_KSQL_NO_COLUMN", {left.constant, right.constant});
    return Make<ConstantCondition>(Compare(type, GetNumber(left, "").exact, GetNumber(right, "").exact));
  }

  std::unique_ptr<CompiledCondition> CompareColumns(colnum_t left, Type type, colnum_t right) {
    const TableColumn &leftColumn = table.GetColumn(left), &rightColumn = table.GetColumn(right);
    Table::RequireSameMeaning(table.GetDatabase(), leftColumn, rightColumn);
    // The numbers of items give no order of their texts, so one such column is enough to rule out
    // < and the like.
    if (leftColumn.HoldsItems() || rightColumn.HoldsItems()) RequireEquality(type, leftColumn, rightColumn.name);
    return leftColumn.IsInteger() && rightColumn.IsInteger() ? Make<ComparisonOfColumns<int64_t>>(left, type, right)
                                                             : Make<ComparisonOfColumns<double>>(left, type, right);
  }

  std::unique_ptr<CompiledCondition> CompareWithConstant(colnum_t col, Type type, const KSQLOperand& operand) {
    const TableColumn& column = table.GetColumn(col);
    if (column.HoldsItems()) {
      RequireEquality(type, column, operand.constant);
      // A text that is not there gives 0. Then = fits no row and != fits all that are not null,
      // without a special case.
      return Make<OneOf>(col, FindItem(col, operand), type == Type::Equal);
    }
    const Number number = GetNumber(operand, column.name);
    // With 2.5 an integer column is compared as floats, so that a > 2.5 fits 3 and a = 2.5 fits
    // nothing.
    if (!column.IsInteger() || !number.isWhole) return Make<ComparisonWithConstant<double>>(col, type, number.exact);
    // As a OneOf, an equality can be joined with others and can use an index.
    if (IsEquality(type)) return Make<OneOf>(col, number.whole, type == Type::Equal);
    return Make<ComparisonWithConstant<int64_t>>(col, type, number.whole);
  }

  static bool IsEquality(Type type) { return type == Type::Equal || type == Type::NotEqual; }
  static void RequireEquality(Type type, const TableColumn& texts, const std::string& other) {
    if (!IsEquality(type)) throw Error("$lang_messages.ERROR_KSQL_ITEMS_HAVE_NO_ORDER", {texts.name, other});
  }

  // 0, which no row has, for a text that is not there. Scripts write the numbers of texts, too; but who writes
  // hour_of_day = 7 means the text '7', whatever its number is.
  int64_t FindItem(colnum_t col, const KSQLOperand& operand) {
    const TableColumn& column = table.GetColumn(col);
    ItemNums* items = table.FindItems(col);
    if (operand.kind == KSQLOperand::Kind::Text) return items ? items->GetNumFromItem(operand.constant, false) : 0;
    const Number number = GetNumber(operand, column.name);
    const std::string text = number.isWhole ? std::to_string(number.whole) : operand.constant;
    const bool isNumberOfText = number.isWhole && number.whole >= 0 && (!items || number.whole <= items->GetNumItems());
    const bool standsForAll = number.whole == 1 && column.tableName.starts_with("xref");  // in tables of totals
    const bool mayBeText = items && (HoldsNumbersAsTexts(column) || items->ContainsItem(text));
    // A number without quotes passes only within the range of item numbers and when no text can be
    // meant. If '7' is among the texts, a bare 7 is refused; -3 is refused in any case. The 1 of
    // an xref table is exempt from the doubt about texts, not from the range.
    if (!isNumberOfText || (mayBeText && !standsForAll))
      throw Error("$lang_messages.ERROR_KSQL_TEXT_WITHOUT_QUOTES", {column.name, text});
    return number.whole;
  }

  // Such as hours, also those that the log does not have.
  bool HoldsNumbersAsTexts(const TableColumn& column) const {
    // A column without a field has -1, which must not reach GetField.
    return column.dbfieldnum != -1 &&
           table.GetDatabase().GetField(column.dbfieldnum).order == StoredField::Order::Number;
  }

  Number GetNumber(const KSQLOperand& operand, const std::string& columnName) {
    std::optional<Number> number = ReadNumber(operand.constant);
    if (!number) throw Error("$lang_messages.ERROR_KSQL_NOT_A_NUMBER", {operand.constant, columnName});
    return *number;
  }

  colnum_t FindColumn(const KSQLOperand& operand) { return FindKSQLColumn(table, operand.column); }

  Table& table;
};

}  // namespace

// The conditions keep a reference to the table, so it has to outlive them. The Compiler is needed
// only during this call.
std::unique_ptr<CompiledCondition> CompileCondition(const KSQLCondition& condition, Table& table) {
  return Compiler(table).Compile(condition, false);
}

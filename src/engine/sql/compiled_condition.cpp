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
#include "engine/tables/join_table.h"
#include "engine/tables/local_file_table.h"

namespace {

using Type = KSQLConditionType;
using RowNumbers = std::vector<rownum_t>;

class ConstantCondition final : public CompiledCondition {
 public:
  ConstantCondition(Table& table, bool value) : CompiledCondition(table), value(value) {}
  void Filter(RowNumbers& rows) override;
  std::optional<RowNumbers> FindRows() override;

  const bool value;
};

// Value is int64_t, or double for floats and for constants that are no whole numbers.
template <class Value>
class ComparisonWithConstant final : public CompiledCondition {
 public:
  ComparisonWithConstant(Table& table, colnum_t col, KSQLConditionType type, Value constant,
                         bool comparesWholeParts = false)
      : CompiledCondition(table), col(col), type(type), constant(constant), comparesWholeParts(comparesWholeParts) {}
  void Filter(RowNumbers& rows) override;
  RowRanges FindRanges() override;

 private:
  const colnum_t col;
  const KSQLConditionType type;
  const Value constant;
  const bool comparesWholeParts;
  std::vector<Value> values;
};

template <class Value>
class ComparisonOfColumns final : public CompiledCondition {
 public:
  ComparisonOfColumns(Table& table, colnum_t left, KSQLConditionType type, colnum_t right)
      : CompiledCondition(table), left(left), right(right), type(type) {}
  void Filter(RowNumbers& rows) override;

 private:
  const colnum_t left, right;
  const KSQLConditionType type;
  std::vector<Value> leftValues, rightValues;
};

// Holds when the column has one of the values. Reports ask for thousands of items in this way.
class OneOf final : public CompiledCondition {
 public:
  OneOf(Table& table, colnum_t col, int64_t value) : CompiledCondition(table), col(col), values{value} {}
  // Takes over the values of another one. Before the first use.
  void Add(const OneOf& other) { values.insert(values.end(), other.values.begin(), other.values.end()); }
  void Filter(RowNumbers& rows) override;
  std::optional<RowNumbers> FindRows() override;
  RowRanges FindRanges() override;

  const colnum_t col;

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
  std::optional<RowNumbers> FindRows() override;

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
  RowNumbers rest, found, buffer;
};

class NotCondition final : public CompiledCondition {
 public:
  NotCondition(Table& table, std::unique_ptr<CompiledCondition> part)
      : CompiledCondition(table), part(std::move(part)) {}
  void Filter(RowNumbers& rows) override;

 private:
  std::unique_ptr<CompiledCondition> part;
  RowNumbers all, found;
};

}  // namespace

// Leaves the rows for whose positions the test holds.
template <class Test>
static void KeepRowsWhere(RowNumbers& rows, Test test) {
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

  auto source = FindSourceColumn(join.GetLeftTable(), join.GetLeftJoinColumn());
  Table& right = join.GetRightTable();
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
      return use([](auto a, auto b) { return (a != 0) & (b != 0) & (a != b); });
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
  if constexpr (std::is_same_v<Value, double>) {
    if (comparesWholeParts) std::ranges::transform(values, values.begin(), [](double v) { return std::trunc(v); });
  }
  WithComparison(type, [&](auto compare) {
    KeepRowsWhere(rows, [&](size_t i) {
      const bool isSet = values[i] != nullCell<Value>;
      const bool fits = compare(values[i], constant);
      return isSet & fits;
    });
  });
}

template <class Value>
RowRanges ComparisonWithConstant<Value>::FindRanges() {
  if constexpr (std::is_same_v<Value, int64_t>) {
    if (type == Type::NotEqual) return allRows;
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
  if (!isPrepared) Prepare();
  GetCells(table, rows, col, cells);
  const int64_t first = values[0];
  if (values.size() == 1) {
    KeepRowsWhere(rows, [&](size_t i) { return cells[i] == first; });
  } else if (!isValue.empty()) {
    KeepRowsWhere(rows, [&](size_t i) {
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
  auto [least, most] = std::ranges::minmax(values);
  return FindRangesOfValues(table, col, least, most);
}

void NullTest::Filter(RowNumbers& rows) {
  auto test = [&]<class Value>(std::vector<Value>& values) {
    GetCells(table, rows, col, values);
    KeepRowsWhere(rows, [&](size_t i) { return (values[i] == nullCell<Value>) == isNull; });
  };
  table.GetColumnType(col) == tct_float ? test(floats) : test(ints);
}

std::optional<RowNumbers> NullTest::FindRows() {
  return isNull ? std::nullopt : FindRowsWithPartner(table, col);
}

// --- Conditions made of others

void AndCondition::Filter(RowNumbers& rows) {
  for (auto& part : parts) {
    if (!rows.empty()) part->Filter(rows);
  }
}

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
  all = rows;
  part->Filter(rows);
  found.swap(rows);
  rows.clear();
  std::ranges::set_difference(all, found, std::back_inserter(rows));
}

// --- Making a condition for a table

namespace {

struct Number {
  bool isWhole = true;
  int64_t whole = 0;
  double exact = 0;
};

// A number, or a date and time such as 2010-03-01 12:00:00 as seconds since 1970.
std::optional<Number> ReadNumber(std::string_view text) {
  const char* end = text.data() + text.size();
  Number number;
  auto read = [&](auto& value) {
    auto [stop, error] = std::from_chars(text.data(), end, value);
    return stop == end && error == std::errc();
  };
  if (read(number.whole)) {
    number.exact = static_cast<double>(number.whole);
    return number;
  }
  if (read(number.exact) && std::isfinite(number.exact)) {
    number.isWhole = false;
    return number;
  }

  if (text.size() != std::string_view("2010-03-01 12:00:00").size()) return {};
  auto date = ParseLogDate(text.substr(0, 10), ParseDateFormatName("yyyy-mm-dd"));
  auto time = ParseLogTime(text.substr(11), ParseTimeFormatName("hh:mm:ss"));
  if (IsCorrupt(date) || IsCorrupt(time)) return {};
  number.whole = ParseDateTimeToEpoch(std::string(date) + " " + time.c_str());
  number.exact = static_cast<double>(number.whole);
  return number;
}

// With its sides exchanged.
Type Mirror(Type type) {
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

class Compiler {
 public:
  explicit Compiler(Table& table) : table(table) {}

  std::unique_ptr<CompiledCondition> Compile(const KSQLCondition& condition) {
    switch (condition.type) {
      case Type::True:
        return Make<ConstantCondition>(true);
      case Type::And:
      case Type::Or:
        return CompileList(condition);
      case Type::Not:
        return CompileNot(condition.parts[0]);
      case Type::IsNull:
        return Make<NullTest>(FindColumn(condition.left), true);
      default:
        return CompileComparison(condition);
    }
  }

 private:
  template <class Condition, class... Arguments>
  std::unique_ptr<CompiledCondition> Make(Arguments&&... arguments) {
    return std::make_unique<Condition>(table, std::forward<Arguments>(arguments)...);
  }

  // Reports put in 1=1 and the like, which costs nothing later.
  std::unique_ptr<CompiledCondition> CompileList(const KSQLCondition& condition) {
    const bool isAnd = condition.type == Type::And;
    ConditionParts parts;
    bool isDecided = false;
    for (const KSQLCondition& part : condition.parts) {
      auto compiled = Compile(part);
      if (auto* constant = dynamic_cast<ConstantCondition*>(compiled.get())) {
        isDecided |= constant->value != isAnd;
      } else if (isAnd || !AddToOneOf(parts, *compiled)) {
        parts.push_back(std::move(compiled));
      }
    }
    if (isDecided || parts.empty()) return Make<ConstantCondition>(isDecided != isAnd);
    if (parts.size() == 1) return std::move(parts[0]);
    return isAnd ? Make<AndCondition>(std::move(parts)) : Make<OrCondition>(std::move(parts));
  }

  // page = 5 or page = 7
  static bool AddToOneOf(const ConditionParts& parts, CompiledCondition& compiled) {
    auto* added = dynamic_cast<OneOf*>(&compiled);
    if (!added) return false;
    for (const auto& part : parts) {
      auto* oneOf = dynamic_cast<OneOf*>(part.get());
      if (!oneOf || oneOf->col != added->col) continue;
      oneOf->Add(*added);
      return true;
    }
    return false;
  }

  std::unique_ptr<CompiledCondition> CompileNot(const KSQLCondition& condition) {
    if (condition.type == Type::IsNull) return Make<NullTest>(FindColumn(condition.left), false);
    auto compiled = Compile(condition);
    if (auto* constant = dynamic_cast<ConstantCondition*>(compiled.get()))
      return Make<ConstantCondition>(!constant->value);
    return Make<NotCondition>(std::move(compiled));
  }

  std::unique_ptr<CompiledCondition> CompileComparison(const KSQLCondition& condition) {
    const bool leftIsColumn = condition.left.kind == KSQLOperand::Kind::Column;
    const bool rightIsColumn = condition.right.kind == KSQLOperand::Kind::Column;
    if (leftIsColumn && rightIsColumn) {
      colnum_t left = FindColumn(condition.left), right = FindColumn(condition.right);
      bool areInts = table.GetColumnType(left) != tct_float && table.GetColumnType(right) != tct_float;
      return areInts ? Make<ComparisonOfColumns<int64_t>>(left, condition.type, right)
                     : Make<ComparisonOfColumns<double>>(left, condition.type, right);
    }
    if (leftIsColumn) return CompareWithConstant(FindColumn(condition.left), condition.type, condition.right);
    if (rightIsColumn) return CompareWithConstant(FindColumn(condition.right), Mirror(condition.type), condition.left);

    const std::string &left = condition.left.constant, &right = condition.right.constant;
    std::optional<Number> leftNumber = ReadNumber(left), rightNumber = ReadNumber(right);
    if (!leftNumber || !rightNumber) throw Error("$lang_messages.ERROR_KSQL_NO_COLUMN", {left, right});
    return Make<ConstantCondition>(Compare(condition.type, leftNumber->exact, rightNumber->exact));
  }

  std::unique_ptr<CompiledCondition> CompareWithConstant(colnum_t col, Type type, const KSQLOperand& operand) {
    TableColumnType columnType = table.GetColumnType(col);
    bool isItem = columnType == tct_database_itemnum || columnType == tct_custom_itemnum;
    if (isItem && operand.kind == KSQLOperand::Kind::Text) return CompareWithItem(col, type, operand.constant);

    Number number = GetNumber(operand, table.GetColumnName(col));
    if (columnType == tct_float || !number.isWhole)
      return Make<ComparisonWithConstant<double>>(col, type, number.exact, number.isWhole);
    if (type == Type::Equal && number.whole != nullInt) return Make<OneOf>(col, number.whole);
    return Make<ComparisonWithConstant<int64_t>>(col, type, number.whole);
  }

  std::unique_ptr<CompiledCondition> CompareWithItem(colnum_t col, Type type, const std::string& text) {
    if (type != Type::Equal && type != Type::NotEqual)
      throw Error("$lang_messages.ERROR_KSQL_ITEMS_HAVE_NO_ORDER", {table.GetColumnName(col), text});
    uint32_t itemnum = FindItem(col, text);
    if (itemnum != 0 && type == Type::Equal) return Make<OneOf>(col, itemnum);
    if (type == Type::Equal) return Make<ConstantCondition>(false);
    constexpr int64_t noItem = -1;  // unlike 0, it differs from all items
    return Make<ComparisonWithConstant<int64_t>>(col, type, itemnum == 0 ? noItem : itemnum);
  }

  uint32_t FindItem(colnum_t col, const std::string& text) {
    if (table.GetColumnType(col) == tct_custom_itemnum) return table.GetColumnItemNums(col).GetNumFromItem(text, false);
    int field = table.GetColumn(col).dbfieldnum;
    return field == -1 ? 0 : table.GetDatabase().GetItems(field).GetNumFromItem(text, false);
  }

  Number GetNumber(const KSQLOperand& operand, const char* columnName) {
    std::optional<Number> number = ReadNumber(operand.constant);
    if (!number) throw Error("$lang_messages.ERROR_KSQL_NOT_A_NUMBER", {operand.constant, columnName});
    return *number;
  }

  colnum_t FindColumn(const KSQLOperand& operand) { return FindKSQLColumn(table, operand.column); }

  Table& table;
};

}  // namespace

std::unique_ptr<CompiledCondition> CompileCondition(const KSQLCondition& condition, Table& table) {
  return Compiler(table).Compile(condition);
}

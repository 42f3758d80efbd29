/*
 * Builds a tree of filter objects for one table from a parsed condition. Compile calls itself for
 * the parts of a list and for what stands under "not"; comparisons become leaves once their
 * columns are found and their constants read. On the way back up, constant conditions are folded
 * away and equalities on one column are gathered in a single OneOf, which leaves less to do for
 * each row. Constants that do not suit their column raise during this walk.
 */
#include <charconv>
#include <cmath>

#include "base/errors.h"
#include "base/log_dates.h"
#include "engine/items/database_files.h"
#include "engine/sql/condition_parts.h"
#include "engine/sql/ksql_tables.h"

namespace {

using Type = KSQLConditionType;

// The field whole counts only if isWhole is set, exact in either case.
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
  // Whole numbers are tried first, as 5 can be read as a float as well and would then lose
  // isWhole. A number too large for int64_t fails here and becomes a float.
  if (read(number.whole)) {
    number.exact = static_cast<double>(number.whole);
    return number;
  }
  if (read(number.exact) && std::isfinite(number.exact)) {
    number.isWhole = false;
    return number;
  }

  // The length makes the fixed positions below valid: substr(11) throws for a text of fewer than
  // 11 characters.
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
  Compiler(Table& table) : table(table) {}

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
        // A false part decides an "and", a true one an "or"; the opposite constant changes nothing
        // and is dropped. The loop goes on after a decision, so that errors in later parts are
        // still raised.
        isDecided |= constant->value != isAnd;
      } else if (isAnd || !AddToOneOf(parts, *compiled)) {
        parts.push_back(std::move(compiled));
      }
    }
    // A decided "and" gives true != true, which is false; one with no parts left gives false !=
    // true, which is true. For an "or" it is the reverse: 1=1 or a = 5 becomes true, 1=0 or 2=3
    // false.
    if (isDecided || parts.empty()) return Make<ConstantCondition>(isDecided != isAnd);
    if (parts.size() == 1) return std::move(parts[0]);
    return isAnd ? Make<AndCondition>(std::move(parts)) : Make<OrCondition>(std::move(parts));
  }

  // page = 5 or page = 7
  static bool AddToOneOf(const ConditionParts& parts, CompiledCondition& compiled) {
    // Only an "or" may join values: a = 5 and a = 7 fits no row, but a OneOf with both would
    // accept either.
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

  // Null tests and constants have opposites of their own, so only other conditions are wrapped. A
  // negated constant remains one that CompileList can fold.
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
      // One float column is enough to compare both as floats. Item numbers count as integers here.
      bool areInts = table.GetColumnType(left) != tct_float && table.GetColumnType(right) != tct_float;
      return areInts ? Make<ComparisonOfColumns<int64_t>>(left, condition.type, right)
                     : Make<ComparisonOfColumns<double>>(left, condition.type, right);
    }
    if (leftIsColumn) return CompareWithConstant(FindColumn(condition.left), condition.type, condition.right);
    if (rightIsColumn) return CompareWithConstant(FindColumn(condition.right), Mirror(condition.type), condition.left);

    const std::string &left = condition.left.constant, &right = condition.right.constant;
    // Without a column both sides must be numbers, and the answer is the same for all rows. So 1=1
    // becomes a constant, which an "and" around it drops.
    std::optional<Number> leftNumber = ReadNumber(left), rightNumber = ReadNumber(right);
    if (!leftNumber || !rightNumber) throw Error("$lang_messages.ERROR_KSQL_NO_COLUMN", {left, right});
    return Make<ConstantCondition>(Compare(condition.type, leftNumber->exact, rightNumber->exact));
  }

  std::unique_ptr<CompiledCondition> CompareWithConstant(colnum_t col, Type type, const KSQLOperand& operand) {
    TableColumnType columnType = table.GetColumnType(col);
    bool isItem = columnType == tct_database_itemnum || columnType == tct_custom_itemnum;
    // Only a text is looked up. A number goes on below and is compared with the item's number
    // itself.
    if (isItem && operand.kind == KSQLOperand::Kind::Text) return CompareWithItem(col, type, operand.constant);

    Number number = GetNumber(operand, table.GetColumnName(col));
    if (columnType == tct_float || !number.isWhole)
      return Make<ComparisonWithConstant<double>>(col, type, number.exact, number.isWhole);
    // As a OneOf, an equality can be joined with others in AddToOneOf. The integer that stands for
    // null is left to the plain comparison.
    if (type == Type::Equal && number.whole != nullInt) return Make<OneOf>(col, number.whole);
    return Make<ComparisonWithConstant<int64_t>>(col, type, number.whole);
  }

  std::unique_ptr<CompiledCondition> CompareWithItem(colnum_t col, Type type, const std::string& text) {
    if (type != Type::Equal && type != Type::NotEqual)
      throw Error("$lang_messages.ERROR_KSQL_ITEMS_HAVE_NO_ORDER", {table.GetColumnName(col), text});
    uint32_t itemnum = FindItem(col, text);
    // 0 means that the text was not found. Then = holds nowhere and becomes a constant that
    // CompileList can fold, while != goes on with -1.
    if (itemnum != 0 && type == Type::Equal) return Make<OneOf>(col, itemnum);
    if (type == Type::Equal) return Make<ConstantCondition>(false);
    constexpr int64_t noItem = -1;  // unlike 0, it differs from all items
    return Make<ComparisonWithConstant<int64_t>>(col, type, itemnum == 0 ? noItem : itemnum);
  }

  uint32_t FindItem(colnum_t col, const std::string& text) {
    if (table.GetColumnType(col) == tct_custom_itemnum) return table.GetColumnItemNums(col).GetNumFromItem(text, false);
    // Custom items belong to the column, others to a field of the database. Without a field there
    // is nothing to search, which counts as not found.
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

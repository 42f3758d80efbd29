#include <algorithm>
#include <charconv>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/sstring.h"
#include "engine/sql/ksql_query.h"
#include "engine/sql/ksql_tokens.h"

namespace {

using Kind = KSQLToken::Kind;

constexpr KSQLAggregationOperator aggregationOperators[] = {
    KSQLAggregationOperator::Set, KSQLAggregationOperator::Sum, KSQLAggregationOperator::Max,
    KSQLAggregationOperator::Min, KSQLAggregationOperator::Avg, KSQLAggregationOperator::Count,
};

struct ColumnType {
  std::string_view text;
  const char* columnType;
};
constexpr ColumnType columnTypes[] = {
    {"int", "int"},      {"int8", "int8"},   {"int16", "int16"}, {"int32", "int32"},
    {"int64", "int64"},  {"float", "float"}, {"set", "set"},     {"double precision", "float"},
    {"datetime", "int"},
};

bool BeginsWithLetter(std::string_view text) {
  char c = text.empty() ? '\0' : text[0];
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || static_cast<signed char>(c) < 0;
}

// A condition within parentheses that is still open, or the whole one.
struct OpenCondition {
  bool negated = false;
  std::vector<KSQLCondition> parts;
  std::vector<int> depths;                   // of the parts
  std::vector<KSQLConditionType> operators;  // between them
};

class KSQLParser {
 public:
  KSQLParser(KSQLQuery& query) : query(query), tokens(SplitIntoKSQLTokens(query.queryText)) {}

  void ReadStatement();

 private:
  void ReadCreate();
  void ReadCreateIndex();
  void ReadCreateColumn();
  void ReadDrop();
  void ReadShowTables();
  void ReadInsert();
  void ReadDelete();

  void ReadSelect();
  void ReadSelectList();
  void ReadSelectColumn();
  void ReadAggregation(KSQLSelectColumn& column);
  void ReadTableAndAlias(std::string& name, std::string& alias);
  void ReadJoins();
  void ReadJoinCondition(KSQLJoin& join);
  void ReadGroupBy();
  void ReadOrderBy();
  void ReadLimit();

  KSQLCondition ReadCondition();
  void AddPart(OpenCondition& open, KSQLCondition part, int depth, bool negated);
  int CombineParts(OpenCondition& open);
  void CheckDepth(int depth);
  KSQLCondition ReadComparison();
  KSQLOperand ReadOperand();

  KSQLColumn ReadColumn();
  std::string ReadDottedName();
  std::string ReadName();
  uint64_t ReadNumber();

  const KSQLToken& Next(size_t ahead = 0) const { return tokens[std::min(position + ahead, tokens.size() - 1)]; }
  bool IsNameNext() const;
  bool AreNext(std::initializer_list<std::string_view> words) const;
  bool Take(std::string_view word);
  void Expect(std::string_view word);
  [[noreturn]] void RaiseExpected(std::string_view what);
  [[noreturn]] void Raise(const std::string& message) { RaiseKSQLError(query.queryText, Next(), message); }

  KSQLQuery& query;
  std::vector<KSQLToken> tokens;
  size_t position = 0;
};

// --- Statements

void KSQLParser::ReadStatement() {
  if (Take("select")) {
    query.queryType = KSQLQueryType::Select;
    ReadSelect();
    ReadJoins();
  } else if (Take("create")) {
    ReadCreate();
  } else if (Take("drop")) {
    ReadDrop();
  } else if (Take("insert")) {
    ReadInsert();
  } else if (Take("delete")) {
    ReadDelete();
  } else if (Take("show")) {
    ReadShowTables();
  } else {
    Raise("Unknown KSQL query type: " + Next().Shown());
  }
  if (Next().kind != Kind::End) Raise("Unexpected text at end of KSQL query: '" + Next().Shown() + "'");
}

void KSQLParser::ReadCreate() {
  if (Next().Is("unique") || Next().Is("index")) return ReadCreateIndex();
  query.queryType = KSQLQueryType::CreateTable;
  query.temporary = Take("temporary");
  Expect("table");
  query.createTableName = ReadDottedName();
  if (Take("(")) {
    do ReadCreateColumn();
    while (Take(","));
    Expect(")");
  }
  if (Take("select")) {
    query.queryType = KSQLQueryType::CreateSelect;
    ReadSelect();
  } else if (query.createColumns.empty()) {
    RaiseExpected("the columns of the table");
  }
}

void KSQLParser::ReadCreateIndex() {
  query.queryType = KSQLQueryType::CreateIndex;
  query.uniqueIndex = Take("unique");
  Expect("index");
  query.indexName = ReadDottedName();
  Expect("on");
  query.indexTableName = ReadDottedName();
  Expect("(");
  query.indexColumnName = ReadName();
  while (Take(",")) ReadName();  // an index has one column
  Expect(")");
}

void KSQLParser::ReadCreateColumn() {
  KSQLCreateColumn column;
  const bool isNamedTwice = std::ranges::any_of(query.createColumns, [&](const KSQLCreateColumn& other) {
    return EqualsIgnoreCase(other.columnName, Next().text);
  });
  if (isNamedTwice) Raise("The column '" + Next().Shown() + "' stands twice in the CREATE TABLE field list");
  column.columnName = ReadName();
  if (Next().kind != Kind::Word)
    Raise(std::string("Invalid 'name type' specification in CREATE fields list: '") + column.columnName.c_str() + "'");
  std::string type;
  const size_t typePosition = position;
  for (; Next().kind == Kind::Word; position++) {
    if (Next().Is("auto_increment")) {
      column.autoIncrement = true;
    } else {
      type += (type.empty() ? "" : " ") + Next().text;
    }
  }
  auto found =
      std::find_if(std::begin(columnTypes), std::end(columnTypes), [&](auto& entry) { return entry.text == type; });
  if (found == std::end(columnTypes)) {
    position = typePosition;
    Raise("Unsupported field type in CREATE TABLE field list: '" + type + "'");
  }
  column.columnType = found->columnType;
  query.createColumns.push_back(column);
}

void KSQLParser::ReadDrop() {
  if (Take("index")) {
    query.queryType = KSQLQueryType::DropIndex;
    query.indexName = ReadDottedName();
    Expect("on");
    query.indexTableName = ReadDottedName();
  } else {
    query.queryType = KSQLQueryType::DropTable;
    Expect("table");
    query.dropTableName = ReadDottedName();
  }
}

void KSQLParser::ReadShowTables() {
  query.queryType = KSQLQueryType::ShowTables;
  Expect("tables");
  Expect("like");
  if (Next().text.empty()) RaiseExpected("a pattern");
  // Without quotes it may consist of several words: a*
  for (; Next().kind != Kind::End; position++) query.showTablesLike += ToLowerASCII(Next().text);
}

void KSQLParser::ReadInsert() {
  query.queryType = KSQLQueryType::InsertSelect;
  Expect("into");
  query.insertIntoTableName = ReadDottedName();
  Expect("select");
  ReadSelect();
}

void KSQLParser::ReadDelete() {
  query.queryType = KSQLQueryType::DeleteFrom;
  Expect("from");
  ReadTableAndAlias(query.selectFromTableName, query.selectFromTableAlias);
  ReadJoins();
  Expect("where");
  query.whereCondition = ReadCondition();
}

// --- The parts of a selection

void KSQLParser::ReadSelect() {
  ReadSelectList();
  Expect("from");
  ReadTableAndAlias(query.selectFromTableName, query.selectFromTableAlias);
  ReadJoins();
  if (Take("where")) query.whereCondition = ReadCondition();
  if (Take("group")) ReadGroupBy();
  if (Take("order")) ReadOrderBy();
  if (Take("limit")) ReadLimit();
}

void KSQLParser::ReadSelectList() {
  if (Take("*")) {
    query.selectAllColumns = true;
  } else if (AreNext({"sum", "(", "*", ")", "from"})) {
    position += 4;
    query.selectAllColumns = query.aggregated = true;
  } else {
    do ReadSelectColumn();
    while (Take(","));
  }
}

void KSQLParser::ReadSelectColumn() {
  KSQLSelectColumn column;
  if (Next().Is("distinct")) Raise("KSQL: DISTINCT is supported only with COUNT()");
  if (Next().kind == Kind::Word && Next(1).Is("(")) {
    ReadAggregation(column);
  } else if (Next().kind == Kind::Number) {
    column.column.columnName = std::to_string(ReadNumber());
  } else {
    column.column = ReadColumn();
  }
  if (Take("as") || IsNameNext()) column.asColumnName = ReadName();
  query.selectColumns.push_back(column);
}

void KSQLParser::ReadAggregation(KSQLSelectColumn& column) {
  auto found = std::ranges::find_if(aggregationOperators, [&](KSQLAggregationOperator aggregationOperator) {
    return EqualsIgnoreCase(KSQLQuery::AggregationOperatorToString(aggregationOperator), Next().text);
  });
  if (found == std::end(aggregationOperators)) RaiseExpected("set, sum, max, min, avg or count");
  column.aggregationOperator = *found;
  query.aggregated = true;
  position += 2;
  if (Next().Is("distinct")) {
    if (column.aggregationOperator != KSQLAggregationOperator::Count)
      Raise("KSQL: DISTINCT is supported only with COUNT()");
    column.aggregationOperator = KSQLAggregationOperator::Set;
    position++;
  }
  if (column.aggregationOperator == KSQLAggregationOperator::Count && Take("*")) {
    column.column.columnName = "*";
    column.asColumnName = "count(*)";
  } else if (Next().Is("*")) {
    Raise("KSQL does not support * within aggregation operators (e.g., MIN(*))");
  } else {
    column.column = ReadColumn();
  }
  Expect(")");
}

void KSQLParser::ReadTableAndAlias(std::string& name, std::string& alias) {
  name = ReadDottedName();
  if (IsNameNext()) alias = ReadName();
}

void KSQLParser::ReadJoins() {
  for (;;) {
    KSQLJoin join;
    if (Take("left")) {
      join.joinType = KSQLJoinType::LeftJoin;
    } else if (!Take("right") && !Take("inner") && !Next().Is("join")) {
      return;
    }
    Expect("join");
    ReadTableAndAlias(join.joinTableName, join.joinTableAlias);
    Expect("on");
    ReadJoinCondition(join);
    query.joins.push_back(std::move(join));
  }
}

void KSQLParser::ReadJoinCondition(KSQLJoin& join) {
  const size_t conditionPosition = position;
  KSQLCondition condition = ReadCondition();
  if (condition.type == KSQLConditionType::And) {
    KSQLCondition first = std::move(condition.parts[0]);
    condition.parts.erase(condition.parts.begin());
    if (condition.parts.size() == 1) condition = KSQLCondition(std::move(condition.parts[0]));
    join.joinCondition = std::move(condition);
    condition = std::move(first);
  }
  if (condition.type != KSQLConditionType::Equal || condition.left.kind != KSQLOperand::Kind::Column ||
      condition.right.kind != KSQLOperand::Kind::Column) {
    position = conditionPosition;
    Raise(
        "KSQL: The only supported syntaxes for JOIN ... ON clauses are 'x = y' or 'x = y and E' where E is "
        "conditional expression");
  }
  join.leftColumn = condition.left.column;
  join.rightColumn = condition.right.column;
}

void KSQLParser::ReadGroupBy() {
  Expect("by");
  do query.groupByColumns.push_back(ReadColumn());
  while (Take(","));
}

void KSQLParser::ReadOrderBy() {
  Expect("by");
  do {
    KSQLOrderBy entry;
    entry.column = ReadColumn();
    entry.descending = Take("desc");
    entry.itemnum = Take("itemnum");
    query.orderBy.push_back(entry);
  } while (Take(","));
}

void KSQLParser::ReadLimit() {
  if (Next().text == "0") Raise("Invalid LIMIT; start of range must be > 0");
  query.limitNumRows = ReadNumber();
  if (!Take(",")) return;
  query.limitFirstRow = query.limitNumRows - 1;
  query.limitNumRows = ReadNumber();
}

// --- Conditions

// Long report filters come with as many parentheses as they have parts, so this does not call itself. Conditions that
// really are that deep are refused: whatever works with them later does call itself.
KSQLCondition KSQLParser::ReadCondition() {
  std::vector<OpenCondition> open(1);
  for (;;) {
    bool negated = false;
    while (Take("not") || Take("!")) negated = !negated;
    if (Take("(")) {
      open.push_back({.negated = negated});
      continue;
    }
    AddPart(open.back(), ReadComparison(), 1, negated);
    while (!Next().Is("and") && !Next().Is("or")) {
      int depth = CombineParts(open.back());
      OpenCondition complete = std::move(open.back());
      open.pop_back();
      if (open.empty()) return std::move(complete.parts[0]);
      Expect(")");
      AddPart(open.back(), std::move(complete.parts[0]), depth, complete.negated);
    }
    open.back().operators.push_back(Next().Is("and") ? KSQLConditionType::And : KSQLConditionType::Or);
    position++;
  }
}

void KSQLParser::CheckDepth(int depth) {
  constexpr int maximumDepth = 500;
  if (depth > maximumDepth) Raise("Error parsing KSQL query; a condition is nested too deeply");
}

void KSQLParser::AddPart(OpenCondition& open, KSQLCondition part, int depth, bool negated) {
  if (negated) {
    KSQLCondition inverse{.type = KSQLConditionType::Not};
    inverse.parts.push_back(std::move(part));
    part = std::move(inverse);
    CheckDepth(++depth);
  }
  open.parts.push_back(std::move(part));
  open.depths.push_back(depth);
}

// Makes one condition of the parts: x and y or z is x and (y or z). Returns its depth.
int KSQLParser::CombineParts(OpenCondition& open) {
  while (!open.operators.empty()) {
    size_t first = open.operators.size() - 1;
    while (first > 0 && open.operators[first - 1] == open.operators.back()) first--;
    KSQLCondition list{.type = open.operators.back()};
    int depth = 0;
    size_t next = first;
    if (open.parts[first].type == list.type) {  // (x and y) and z is x and y and z
      list.parts = std::move(open.parts[first].parts);
      depth = open.depths[next++];
    }
    for (; next < open.parts.size(); next++) {
      list.parts.push_back(std::move(open.parts[next]));
      depth = std::max(depth, open.depths[next] + 1);
    }
    CheckDepth(depth);
    open.parts.resize(first);
    open.parts.push_back(std::move(list));
    open.depths.resize(first);
    open.depths.push_back(depth);
    open.operators.resize(first);
  }
  return open.depths[0];
}

KSQLCondition KSQLParser::ReadComparison() {
  KSQLCondition comparison;
  if (Take("true")) return comparison;
  comparison.left = ReadOperand();
  if (comparison.left.kind == KSQLOperand::Kind::Column && Take("is")) {
    Expect("null");
    comparison.type = KSQLConditionType::IsNull;
    return comparison;
  }
  for (auto type : {KSQLConditionType::GreaterOrEqual, KSQLConditionType::LessOrEqual, KSQLConditionType::Greater,
                    KSQLConditionType::Less, KSQLConditionType::Equal, KSQLConditionType::NotEqual}) {
    if (!Take(KSQLConditionTypeAsString(type))) continue;
    comparison.type = type;
    comparison.right = ReadOperand();
    return comparison;
  }
  RaiseExpected("a comparison");
}

KSQLOperand KSQLParser::ReadOperand() {
  KSQLOperand operand;
  const KSQLToken& token = Next();
  // Reports write numbers in double quotes, too.
  bool isName = token.kind == Kind::QuotedName && (Next(1).Is(".") || BeginsWithLetter(token.text));
  if (isName || token.kind == Kind::Word) {
    operand.kind = KSQLOperand::Kind::Column;
    operand.column = ReadColumn();
  } else if (token.kind == Kind::Number || token.kind == Kind::Text || token.kind == Kind::QuotedName) {
    operand.kind = token.kind == Kind::Number ? KSQLOperand::Kind::Number : KSQLOperand::Kind::Text;
    operand.constant = token.text;
    position++;
  } else {
    RaiseExpected("a column or value");
  }
  return operand;
}

// --- Names and words

// The last name is the column, also when the name of its table has dots.
KSQLColumn KSQLParser::ReadColumn() {
  KSQLColumn column;
  column.columnName = ReadName();
  while (Take(".")) {
    column.tableName += column.tableName.empty() ? "" : ".";
    column.tableName += column.columnName;
    column.columnName = Next().kind == Kind::Word ? std::string(tokens[position++].text) : ReadName();
  }
  return column;
}

std::string KSQLParser::ReadDottedName() {
  std::string name = ReadName();
  while (Take(".")) name += "." + ReadName();
  return name;
}

std::string KSQLParser::ReadName() {
  if (!IsNameNext() || Next().text.empty()) RaiseExpected("a name");
  return ToLowerASCII(tokens[position++].text);
}

uint64_t KSQLParser::ReadNumber() {
  const std::string& text = Next().text;
  uint64_t number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (Next().kind != Kind::Number || error != std::errc() || end != text.data() + text.size())
    RaiseExpected("a whole number");
  position++;
  return number;
}

bool KSQLParser::IsNameNext() const {
  return Next().kind == Kind::QuotedName || (Next().kind == Kind::Word && !IsKSQLKeyword(Next().text));
}

bool KSQLParser::AreNext(std::initializer_list<std::string_view> words) const {
  size_t ahead = 0;
  return std::all_of(words.begin(), words.end(), [&](std::string_view word) { return Next(ahead++).Is(word); });
}

bool KSQLParser::Take(std::string_view word) {
  if (!Next().Is(word)) return false;
  position++;
  return true;
}

void KSQLParser::Expect(std::string_view word) {
  if (!Take(word)) RaiseExpected("'" + std::string(word) + "'");
}

void KSQLParser::RaiseExpected(std::string_view what) {
  Raise("Error parsing KSQL query; expected " + std::string(what) + "; found '" + Next().Shown() + "'");
}

}  // namespace

KSQLQuery::KSQLQuery(const std::string& queryText) : queryText(queryText) {
  DebugLine(Debug::Statements, "Parsing KSQL query: '", queryText, "'");
  const std::string_view text = TrimLeadingWhitespace(queryText);
  // It may name a profile, whose name can be anything.
  if (text.length() > 4 && EqualsIgnoreCase(text.substr(0, 4), "use ")) {
    queryType = KSQLQueryType::Use;
    useText = ToLowerASCII(text);
    return;
  }
  KSQLParser(*this).ReadStatement();
}

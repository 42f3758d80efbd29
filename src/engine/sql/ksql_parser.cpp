/*
 * Turns the text of a query into the fields of a KSQLQuery by recursive descent. The text is split
 * into tokens once, and `position` moves over them: Take goes on only if the word is there, Expect
 * raises an error if it is not. Each Read method starts at the first token of its part and leaves
 * `position` behind the last. Errors point at the current token, so methods that notice a mistake
 * late first set `position` back. Meaning is hardly checked: whether tables and columns exist does
 * not matter here.
 */
#include <algorithm>
#include <cctype>
#include <charconv>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/sstring.h"
#include "engine/sql/ksql_query.h"
#include "engine/sql/ksql_tokens.h"

namespace {

using Kind = KSQLToken::Kind;

// CountDistinct is missing on purpose: it is written as count(distinct x), and ReadAggregation
// derives it from Count.
constexpr KSQLAggregationOperator aggregationOperators[] = {
    KSQLAggregationOperator::Set, KSQLAggregationOperator::Sum, KSQLAggregationOperator::Max,
    KSQLAggregationOperator::Min, KSQLAggregationOperator::Avg, KSQLAggregationOperator::Count,
};

struct ColumnType {
  std::string_view text;
  const char* columnType;
};
// Several spellings share one type: datetime is kept as int and double precision as float. Names
// of two words have exactly one space, as ReadCreateColumn joins them.
constexpr ColumnType columnTypes[] = {
    {"int", "int"},      {"int8", "int8"},   {"int16", "int16"}, {"int32", "int32"},
    {"int64", "int64"},  {"float", "float"}, {"set", "set"},     {"double precision", "float"},
    {"datetime", "int"},
};

KSQLCondition Negate(KSQLCondition condition) {
  // Wraps the condition instead of turning < into >=, because the two differ for nulls: both
  // comparisons reject them, while Not keeps them.
  KSQLCondition inverse{.type = KSQLConditionType::Not};
  inverse.parts.push_back(std::move(condition));
  return inverse;
}

// Scripts, whose own texts have single quotes, write values in double ones: page = "/a". Names begin with a letter.
bool IsQuotedValue(const KSQLToken& token) {
  // So "/a" and "2020" are values and "page" is a name. Empty quotes count as a value, and so does
  // anything that begins with a sign. Bytes from 0x80 on, as in UTF-8, count as letters. isalpha
  // must not get a negative char, hence the cast.
  const auto first = static_cast<unsigned char>(token.text.empty() ? '\0' : token.text[0]);
  const bool isLetter = isalpha(first) || first == '_' || first >= 0x80;
  return token.kind == Kind::QuotedName && !isLetter;
}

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
  template <class Read>
  KSQLCondition ReadList(KSQLConditionType type, std::string_view word, Read readPart);
  KSQLCondition ReadConditionPart();
  KSQLCondition ReadComparison();
  KSQLOperand ReadOperand();

  KSQLColumn ReadColumn();
  std::string ReadDottedName();
  std::string ReadName();
  template <class Number>
  Number ReadNumber();

  // Past the end this gives the last token again, so looking several tokens ahead needs no check.
  const KSQLToken& Next(size_t ahead = 0) const { return tokens[std::min(position + ahead, tokens.size() - 1)]; }
  bool IsNameNext() const;
  bool Take(std::string_view word);
  void Expect(std::string_view word);
  [[noreturn]] void RaiseExpected(std::string_view what);
  [[noreturn]] void Raise(const std::string& message) { RaiseKSQLError(query.queryText, Next(), message); }

  KSQLQuery& query;
  std::vector<KSQLToken> tokens;
  size_t position = 0;
  int depth = 0;  // of the part of a condition that is being read
};

// --- Statements

void KSQLParser::ReadStatement() {
  if (Take("select")) {
    query.queryType = KSQLQueryType::Select;
    ReadSelect();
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
    Raise("Unknown KSQL query type: " + Next().Shown() + " (write SELECT, CREATE, INSERT, DELETE, DROP or SHOW)");
  }
  // One semicolon may follow. Anything behind it is an error, so a text holds a single statement.
  Take(";");
  if (Next().kind != Kind::End) Raise("Unexpected text at end of KSQL query: '" + Next().Shown() + "'");
}

void KSQLParser::ReadCreate() {
  // Only looks at the word, since ReadCreateIndex takes it itself.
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
  // A list of columns and a SELECT may both be given. Without a SELECT there must be columns, as
  // nothing else would tell what the table holds.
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
  // An index has one column. To find rows the first one does; values that are unique only together need them all.
  while (!query.uniqueIndex && Take(",")) ReadName();
  Expect(")");
}

void KSQLParser::ReadCreateColumn() {
  KSQLCreateColumn column;
  // Checked before the name is taken, so that the error points at it. Upper and lower case make no
  // difference, since ReadName stores small letters.
  const bool isNamedTwice = std::ranges::any_of(query.createColumns, [&](const KSQLCreateColumn& other) {
    return EqualsIgnoreCase(other.columnName, Next().text);
  });
  if (isNamedTwice) Raise("The column '" + Next().Shown() + "' stands twice in the CREATE TABLE field list");
  column.columnName = ReadName();
  if (Next().kind != Kind::Word)
    Raise(std::string("Invalid 'name type' specification in CREATE fields list: '") + column.columnName.c_str() + "'");
  std::string type;
  const size_t typePosition = position;
  // Collects words up to the comma or bracket, so that types of two words work. "int
  // auto_increment" gives the type "int" and sets the flag; auto_increment may stand anywhere
  // among the words.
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
    // Back to the first word of the type, so that the error shows the type and not what follows
    // it.
    position = typePosition;
    Raise("Unsupported field type in CREATE TABLE field list: '" + type +
          "' (write int, int8, int16, int64, float or set; for texts write CREATE TABLE ... SELECT)");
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
  // Covers both the end of the query and empty quotes.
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
  // WHERE is required here, unlike in SELECT. To delete all rows, a query has to say so with
  // "where true".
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
  // Reports clauses that are unknown or in the wrong order here, where the message can name the
  // right order; ReadStatement would only complain about unexpected text.
  if (Next().kind != Kind::End && !Next().Is(";"))
    RaiseExpected("JOIN, WHERE, GROUP BY, ORDER BY or LIMIT, in this order");
}

void KSQLParser::ReadSelectList() {
  // sum(*) has to be recognized as a whole before the list is read, because ReadAggregation
  // refuses * for everything but count. It sets both flags, and adding 4 skips its four tokens.
  const bool isSumOfAll = Next().Is("sum") && Next(1).Is("(") && Next(2).Is("*") && Next(3).Is(")");
  if (Take("*")) {
    query.selectAllColumns = true;
  } else if (isSumOfAll) {
    query.selectAllColumns = query.aggregated = true;
    position += 4;
  } else {
    do ReadSelectColumn();
    while (Take(","));
  }
}

void KSQLParser::ReadSelectColumn() {
  KSQLSelectColumn column;
  if (Next().Is("distinct")) Raise("KSQL: DISTINCT is supported only with COUNT() (write GROUP BY for distinct rows)");
  // A word is a function only with a bracket right behind it, so a column may have the name of
  // one.
  if (Next().kind == Kind::Word && Next(1).Is("(")) {
    ReadAggregation(column);
  } else if (Next().kind == Kind::Number) {
    column.constant = ReadNumber<int64_t>();
    // The constant doubles as the name of its column: "select 1" gives a column called 1, unless
    // AS names it otherwise.
    column.column.columnName = std::to_string(*column.constant);
  } else {
    column.column = ReadColumn();
  }
  // A name may follow without AS. Keywords don't count as names, so FROM is not mistaken for one.
  // For count(*) this replaces the name that ReadAggregation has set.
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
  // Skips the operator and the bracket, which the caller has already seen.
  position += 2;
  if (Next().Is("distinct")) {
    if (column.aggregationOperator != KSQLAggregationOperator::Count)
      Raise("KSQL: DISTINCT is supported only with COUNT()");
    column.aggregationOperator = KSQLAggregationOperator::CountDistinct;
    position++;
  }
  // After DISTINCT the operator is CountDistinct, so count(distinct *) fails this test and gets
  // the error below.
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
  // The alias may lack its AS too, so words that can follow a table, such as LEFT or WHERE, must
  // be keywords to IsKSQLKeyword, or they would be read as the alias.
  if (Take("as") || IsNameNext()) alias = ReadName();
}

void KSQLParser::ReadJoins() {
  for (;;) {
    KSQLJoin join;
    if (Take("left")) {
      join.joinType = KSQLJoinType::LeftJoin;
    } else if (Next().Is("right") || Next().Is("full")) {
      Raise("KSQL has no RIGHT or FULL JOIN (write LEFT JOIN, with the tables the other way round)");
    } else if (!Take("inner") && !Next().Is("join")) {
      // No join follows. The word stays where it is, for the caller to read.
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
  // Splits off the first part, which has to join the tables. From "a.x = b.x and b.y > 3 and b.z =
  // 1" the first comparison gives the two columns, and the other two stay together as
  // joinCondition. The order counts: with b.y > 3 in front the query is refused.
  if (condition.type == KSQLConditionType::And) {
    KSQLCondition first = std::move(condition.parts[0]);
    condition.parts.erase(condition.parts.begin());
    // An And has at least two parts, so a single one left over takes its place. It is moved into
    // an object of its own first, because assigning it directly would overwrite the list that
    // holds it.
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
  // The sides stay as they were written: nothing here checks which of the tables each column
  // belongs to.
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
    // Takes ASC as well, which only says what holds without it. When ASC was there, DESC is not
    // tried.
    entry.descending = !Take("asc") && Take("desc");
    entry.itemnum = Take("itemnum");
    query.orderBy.push_back(entry);
  } while (Take(","));
}

void KSQLParser::ReadLimit() {
  // Refuses 0 before the number is read, because the form with a comma takes 1 from it.
  if (Next().text == "0") Raise("Invalid LIMIT; start of range must be > 0 (the first row has the number 1)");
  query.limitNumRows = ReadNumber<uint64_t>();
  if (Take("offset")) {
    query.limitFirstRow = ReadNumber<uint64_t>();
  } else if (Take(",")) {
    // With a comma the first number is a row counted from 1, behind OFFSET it is a number of rows
    // to skip: "limit 5, 10" and "limit 10 offset 4" both give limitFirstRow 4 and limitNumRows
    // 10.
    query.limitFirstRow = query.limitNumRows - 1;
    query.limitNumRows = ReadNumber<uint64_t>();
  }
}

// --- Conditions: "or" joins what "and" has joined, and "not" belongs to one comparison.

KSQLCondition KSQLParser::ReadCondition() {
  // The outer list splits at "or" and the inner one at "and", so "a = 1 or b = 2 and c = 3"
  // becomes an Or of the first comparison and an And of the other two.
  return ReadList(KSQLConditionType::Or, "or",
                  [this] { return ReadList(KSQLConditionType::And, "and", [this] { return ReadConditionPart(); }); });
}

template <class Read>
KSQLCondition KSQLParser::ReadList(KSQLConditionType type, std::string_view word, Read readPart) {
  KSQLCondition list{.type = type};
  do list.parts.push_back(readPart());
  while (Take(word));
  // A single part is returned without a list around it, so And and Or always have at least two
  // parts, and a plain comparison stays one. It is an element of the list, which would be copied
  // without std::move.
  if (list.parts.size() == 1) return std::move(list.parts[0]);
  return list;
}

KSQLCondition KSQLParser::ReadConditionPart() {
  constexpr int maximumDepth = 500;
  // Brackets and NOT lead back into this method, so without a limit a long row of them could use
  // up the stack. Parts side by side don't add up, as each one lowers the depth again when it is
  // done.
  if (++depth > maximumDepth) Raise("Error parsing KSQL query; a condition is nested too deeply");
  KSQLCondition part;
  // ! is taken only in front of a bracket, and the bracket is checked first because Take moves on.
  if (Take("not") || (Next(1).Is("(") && Take("!"))) {
    part = Negate(ReadConditionPart());
  } else if (Take("(")) {
    part = ReadCondition();
    Expect(")");
  } else {
    part = ReadComparison();
  }
  depth--;
  return part;
}

KSQLCondition KSQLParser::ReadComparison() {
  KSQLCondition comparison;
  // A new condition already has the type True, so nothing has to be set.
  if (Take("true")) return comparison;
  comparison.left = ReadOperand();
  // Only a column can be tested for null. After a number or a text, IS ends up in the error below.
  if (comparison.left.kind == KSQLOperand::Kind::Column && Take("is")) {
    const bool isNegated = Take("not");
    Expect("null");
    comparison.type = KSQLConditionType::IsNull;
    // IS NOT NULL has no type of its own: it is a Not around IsNull.
    return isNegated ? Negate(std::move(comparison)) : comparison;
  }
  for (auto type : {KSQLConditionType::GreaterOrEqual, KSQLConditionType::LessOrEqual, KSQLConditionType::Greater,
                    KSQLConditionType::Less, KSQLConditionType::Equal, KSQLConditionType::NotEqual}) {
    if (!Take(KSQLConditionTypeAsString(type))) continue;
    comparison.type = type;
    comparison.right = ReadOperand();
    return comparison;
  }
  RaiseExpected("a comparison (=, !=, <, <=, >, >= or 'is null')");
}

KSQLOperand KSQLParser::ReadOperand() {
  KSQLOperand operand;
  const KSQLToken& token = Next();
  // Quoted values must be sorted out first, since IsNameNext accepts every quoted name. They
  // become texts below, just like those in single quotes.
  if (IsNameNext() && !IsQuotedValue(token)) {
    operand.kind = KSQLOperand::Kind::Column;
    operand.column = ReadColumn();
  } else if (token.kind == Kind::Number || token.kind == Kind::Text || token.kind == Kind::QuotedName) {
    operand.kind = token.kind == Kind::Number ? KSQLOperand::Kind::Number : KSQLOperand::Kind::Text;
    operand.constant = token.text;
    position++;
  } else if (token.Is("null")) {
    Raise("KSQL compares nothing with NULL (write IS NULL or IS NOT NULL)");
  } else {
    RaiseExpected("a column, a number or a text in single quotes");
  }
  return operand;
}

// --- Names and words

// The last name is the column, also when the name of its table has dots.
KSQLColumn KSQLParser::ReadColumn() {
  KSQLColumn column;
  column.columnName = ReadName();
  // Each dot shows that the name read so far belonged to the table: for a.b.c the column is first
  // a, then b, then c, while the table grows to a and then a.b.
  while (Take(".")) {
    column.tableName += column.tableName.empty() ? "" : ".";
    column.tableName += column.columnName;
    // Behind a dot a word can only be a name, so keywords are allowed there, as in t.order.
    column.columnName = Next().kind == Kind::Word ? std::string(tokens[position++].text) : ReadName();
  }
  if (Next().Is("(")) Raise("KSQL knows functions only behind SELECT (AS gives their results a name)");
  return column;
}

std::string KSQLParser::ReadDottedName() {
  std::string name = ReadName();
  while (Take(".")) name += "." + ReadName();
  return name;
}

std::string KSQLParser::ReadName() {
  // Refuses empty quotes, which count as a name for IsNameNext.
  if (!IsNameNext() || Next().text.empty()) RaiseExpected("a name");
  return ToLowerASCII(tokens[position++].text);
}

template <class Number>
Number KSQLParser::ReadNumber() {
  const std::string& text = Next().text;
  Number number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // The whole token must be used up: 2.5 stops at the point, and a number too large for the type
  // sets `error`. `position` moves only afterwards, so the error shows the number itself.
  if (Next().kind != Kind::Number || error != std::errc() || end != text.data() + text.size())
    RaiseExpected("a whole number");
  position++;
  return number;
}

bool KSQLParser::IsNameNext() const {
  // In double quotes even a keyword is a name.
  return Next().kind == Kind::QuotedName || (Next().kind == Kind::Word && !IsKSQLKeyword(Next().text));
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
  // Fills this object directly. If the parser raises an error, the constructor doesn't finish, so
  // no half read query is left behind.
  KSQLParser(*this).ReadStatement();
}

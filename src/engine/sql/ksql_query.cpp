#include "engine/sql/ksql_query.h"

#include "base/debug_output.h"
#include "engine/sql/ksql_tokens.h"

const char* KSQLQuery::AggregationOperatorToString(KSQLAggregationOperator aggregationOperator) {
  constexpr const char* names[] = {"NONE", "SET", "SUM", "MAX", "MIN", "AVG", "COUNT"};
  return names[static_cast<int>(aggregationOperator)];
}

std::vector<std::string> KSQLQuery::GetSourceTables() const {
  std::vector<std::string> names;
  if (!selectFromTableName.empty()) names.emplace_back(selectFromTableName);
  for (const KSQLJoin& join : joins) names.emplace_back(join.joinTableName);
  return names;
}

std::string KSQLQuery::GetChangedTable() const {
  switch (queryType) {
    case KSQLQueryType::CreateTable:
    case KSQLQueryType::CreateSelect:
      return createTableName;
    case KSQLQueryType::DropTable:
      return dropTableName;
    case KSQLQueryType::InsertSelect:
      return insertIntoTableName;
    case KSQLQueryType::CreateIndex:
    case KSQLQueryType::DropIndex:
      return indexTableName;
    case KSQLQueryType::DeleteFrom:
      return selectFromTableName;
    default:
      return "";
  }
}

// --- Text

namespace {

// Appends the entries with a comma between them.
template <class Entries, class Append>
void AppendList(std::string& text, const Entries& entries, Append append) {
  for (const auto& entry : entries) {
    if (&entry != &*entries.begin()) text += ", ";
    append(entry);
  }
}

void AppendTableAndAlias(std::string& text, const std::string& name, const std::string& alias) {
  AppendKSQLName(text, name);
  text += ' ';
  if (!alias.empty()) AppendKSQLName(text, alias);
}

void AppendSelectColumn(std::string& text, const KSQLSelectColumn& column) {
  if (column.aggregationOperator == KSQLAggregationOperator::None) {
    column.column.AppendTo(text);
  } else {
    text += KSQLQuery::AggregationOperatorToString(column.aggregationOperator);
    text += '(';
    column.column.AppendTo(text);
    text += ')';
  }
  if (column.asColumnName.empty()) return;
  text += " AS ";
  AppendKSQLName(text, column.asColumnName);
}

void AppendJoin(std::string& text, const KSQLJoin& join) {
  text += join.joinType == KSQLJoinType::LeftJoin ? " left join " : " inner join ";
  AppendTableAndAlias(text, join.joinTableName, join.joinTableAlias);
  text += " on ";
  join.leftColumn.AppendTo(text);
  text += " = ";
  join.rightColumn.AppendTo(text);
  if (join.joinCondition.type == KSQLConditionType::True) return;
  text += " and ";
  join.joinCondition.AppendTo(text);
}

void AppendCreateTable(std::string& text, const KSQLQuery& query) {
  text += query.temporary ? "CREATE TEMPORARY TABLE " : "CREATE TABLE ";
  AppendKSQLName(text, query.createTableName);
  if (query.createColumns.empty()) return;
  text += " (";
  AppendList(text, query.createColumns, [&](const KSQLCreateColumn& column) {
    AppendKSQLName(text, column.columnName);
    text += ' ';
    text += column.columnType;
    if (column.autoIncrement) text += " auto_increment";
  });
  text += ')';
}

void AppendSelect(std::string& text, const KSQLQuery& query) {
  text += "SELECT ";
  if (query.countStar) text += "COUNT(*)";
  if (query.selectAllColumns) text += query.aggregated ? "SUM(*)" : "*";
  AppendList(text, query.selectColumns, [&](const KSQLSelectColumn& column) { AppendSelectColumn(text, column); });
}

// From "FROM" to the end.
void AppendSource(std::string& text, const KSQLQuery& query) {
  text += " FROM ";
  AppendTableAndAlias(text, query.selectFromTableName, query.selectFromTableAlias);
  for (const KSQLJoin& join : query.joins) AppendJoin(text, join);
  if (query.whereCondition.type != KSQLConditionType::True || query.queryType == KSQLQueryType::DeleteFrom) {
    text += " WHERE ";
    query.whereCondition.AppendTo(text);
  }
  if (!query.groupByColumns.empty()) text += " GROUP BY ";
  AppendList(text, query.groupByColumns, [&](const KSQLColumn& column) { column.AppendTo(text); });
  if (!query.orderBy.empty()) text += " ORDER BY ";
  AppendList(text, query.orderBy, [&](const KSQLOrderBy& entry) {
    entry.column.AppendTo(text);
    if (entry.descending) text += " DESC";
    if (entry.itemnum) text += " ITEMNUM";
  });
  if (query.limitNumRows != KSQLQuery::noLimit)
    text += " LIMIT " + std::to_string(query.limitFirstRow + 1) + ", " + std::to_string(query.limitNumRows);
}

}  // namespace

std::string KSQLQuery::RebuildQueryString() const {
  std::string text;
  switch (queryType) {
    case KSQLQueryType::Use:
      return useText;
    case KSQLQueryType::CreateTable:
      AppendCreateTable(text, *this);
      return text;
    case KSQLQueryType::DropTable:
      text = "DROP TABLE ";
      AppendKSQLName(text, dropTableName);
      return text;
    case KSQLQueryType::ShowTables:
      text = "SHOW TABLES LIKE ";
      AppendKSQLText(text, showTablesLike);
      return text;
    case KSQLQueryType::CreateIndex:
    case KSQLQueryType::DropIndex: {
      bool isNew = queryType == KSQLQueryType::CreateIndex;
      text = !isNew ? "DROP INDEX " : uniqueIndex ? "CREATE UNIQUE INDEX " : "CREATE INDEX ";
      AppendKSQLName(text, indexName);
      text += " ON ";
      AppendKSQLName(text, indexTableName);
      if (!isNew) return text;
      text += " (";
      AppendKSQLName(text, indexColumnName);
      return text + ")";
    }
    case KSQLQueryType::DeleteFrom:
      text = "DELETE";
      AppendSource(text, *this);
      return text;
    case KSQLQueryType::CreateSelect:
      AppendCreateTable(text, *this);
      text += ' ';
      break;
    case KSQLQueryType::InsertSelect:
      text = "INSERT INTO ";
      AppendKSQLName(text, insertIntoTableName);
      text += ' ';
      break;
    case KSQLQueryType::Select:
      break;
  }
  AppendSelect(text, *this);
  AppendSource(text, *this);
  return text;
}

// --- Dump

namespace {

const char* GetTypeName(const KSQLQuery& query) {
  switch (query.queryType) {
    case KSQLQueryType::CreateTable:
      return query.temporary ? "CREATE TEMPORARY TABLE" : "CREATE TABLE";
    case KSQLQueryType::DropTable:
      return "DROP TABLE";
    case KSQLQueryType::ShowTables:
      return "SHOW TABLES";
    case KSQLQueryType::CreateSelect:
      return "CREATE / SELECT";
    case KSQLQueryType::InsertSelect:
      return "INSERT / SELECT";
    case KSQLQueryType::Select:
      return "SELECT";
    case KSQLQueryType::Use:
      return "USE";
    case KSQLQueryType::CreateIndex:
      return query.uniqueIndex ? "CREATE UNIQUE INDEX" : "CREATE INDEX";
    case KSQLQueryType::DropIndex:
      return "DROP INDEX";
    case KSQLQueryType::DeleteFrom:
      return "DELETE FROM";
  }
  return "";
}

void DumpLine(std::ostream& out, const char* label, const std::string& value) {
  if (!value.empty()) out << label << value << '\n';
}

void DumpSelectColumn(std::ostream& out, const KSQLSelectColumn& column) {
  const char* separator = "  ";
  auto write = [&](const char* label, const std::string& value) {
    if (value.empty()) return;
    out << separator << label << value;
    separator = "; ";
  };
  write("tableName=", column.column.tableName);
  write("columnName=", column.column.columnName);
  write("asColumnName=", column.asColumnName);
  if (column.aggregationOperator != KSQLAggregationOperator::None)
    write("aggregationOperator=", KSQLQuery::AggregationOperatorToString(column.aggregationOperator));
  out << '\n';
}

void DumpJoin(std::ostream& out, const KSQLJoin& join) {
  out << "Join " << join.joinTableName << " [" << join.joinTableAlias << "] on " << join.leftColumn.ToText() << " = "
      << join.rightColumn.ToText() << '\n';
  if (join.joinCondition.type == KSQLConditionType::True) return;
  out << "Join condition:\n";
  join.joinCondition.Dump("  ", out);
}

}  // namespace

void KSQLQuery::Dump(std::ostream* stream) const {
  std::ostream& out = stream ? *stream : OutputStream();
  out << "====  Dumping KSQL Query:\nQuery Type: " << GetTypeName(*this) << '\n';
  DumpLine(out, "Create table name: ", createTableName);
  DumpLine(out, "Drop table name: ", dropTableName);
  DumpLine(out, "show tables like: ", showTablesLike);
  DumpLine(out, "Insert into table name: ", insertIntoTableName);
  if (!createColumns.empty()) {
    out << "Create columns: ";
    for (const KSQLCreateColumn& column : createColumns)
      out << column.columnName << (column.autoIncrement ? " [autoincrement]" : "") << ", ";
    out << '\n';
  }
  if (!selectFromTableName.empty())
    out << "Select from table name: " << selectFromTableName << " [" << selectFromTableAlias << "]\n";
  if (!selectColumns.empty()) out << "Select columns: \n";
  for (const KSQLSelectColumn& column : selectColumns) DumpSelectColumn(out, column);
  if (selectAllColumns) out << "Select all columns\n";
  for (const KSQLJoin& join : joins) DumpJoin(out, join);
  if (!selectFromTableName.empty()) whereCondition.Dump("", out);
  for (const KSQLOrderBy& entry : orderBy)
    out << "Order by: columnName=" << entry.column.ToText() << "; descending=" << entry.descending << '\n';
  if (!groupByColumns.empty()) {
    out << "Group by columns: ";
    for (const KSQLColumn& column : groupByColumns) out << column.ToText() << ", ";
    out << '\n';
  }
  DumpLine(out, "Index table name: ", indexTableName);
  DumpLine(out, "Index name: ", indexName);
  DumpLine(out, "Index column name: ", indexColumnName);
  out << "==== END OF KSQL QUERY DUMP\n\n";
}

/*
 * Answers questions about a statement that has already been read: which tables it reads, which one
 * it changes, and how its parts look as text. Nothing here runs the statement or alters it. The
 * dump does not branch on the type of statement: it walks through the fields in a fixed order, and
 * small helpers leave out what is empty, so a new field needs a line of its own there to become
 * visible.
 */
#include "engine/sql/ksql_query.h"

#include "base/debug_output.h"
#include "engine/sql/ksql_tokens.h"

// The value of the operator is the index, so the names must keep the order of
// KSQLAggregationOperator, from None at 0 to CountDistinct at 7. There is no range check: an
// operator added to the enum without a name here would read past the end of the array.
const char* KSQLQuery::AggregationOperatorToString(KSQLAggregationOperator aggregationOperator) {
  constexpr const char* names[] = {"NONE", "SET", "SUM", "MAX", "MIN", "AVG", "COUNT", "COUNT DISTINCT"};
  return names[static_cast<int>(aggregationOperator)];
}

// The table after "from" comes first, then the joined ones in the order of the query. A table that
// is joined to itself appears twice. The names are those the query holds, without the change from
// "%main_table" to "main_table" that OpenKSQLTable makes.
std::vector<std::string> KSQLQuery::GetSourceTables() const {
  std::vector<std::string> names;
  if (!selectFromTableName.empty()) names.emplace_back(selectFromTableName);
  for (const KSQLJoin& join : joins) names.emplace_back(join.joinTableName);
  return names;
}

// An index belongs to its table, so both index statements give the table and not the index.
// "delete" shares the "from" part with "select", which is why its table is in selectFromTableName.
// An empty text means that nothing is changed.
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

// --- Dump

namespace {

// The switch has no default, so a compiler can warn when a new type of query has no case.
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
  // The first part that is written gets the indentation, and the later ones a semicolon, whichever
  // parts are empty: hits with the name h becomes "  columnName=hits; asColumnName=h".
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
  // True is what a join without a further "and ..." holds, so there is nothing more to print.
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
  // Without a table to select from, as in "drop table", the condition has no meaning and is left
  // out.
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

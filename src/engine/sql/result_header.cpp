/*
 * Turns the select list of a query into values to compute and into the schema of the table that
 * receives them. FindResultValues looks up the columns in the source; its list then goes to
 * MakeResultSchema, which relies on values standing in the order of the select list or, for
 * "select *", of the source's columns. Column types come from "create table" or from the source,
 * and are widened where a result may need more room than a source cell.
 */
#include "engine/sql/result_header.h"

#include "base/errors.h"
#include "engine/sql/ksql_tables.h"

namespace {

using Operator = KSQLAggregationOperator;

// Results that can outgrow the cells they come from, so whole-number ones get 64 bits.
bool AddsUp(Operator aggregationOperator) {
  return aggregationOperator == Operator::Sum || aggregationOperator == Operator::Count ||
         aggregationOperator == Operator::CountDistinct;
}

ResultValue FindValue(Table& source, const KSQLSelectColumn& column) {
  const Operator aggregationOperator = column.aggregationOperator;
  if (aggregationOperator == Operator::Avg)
    throw PlainError("AVG aggregation operator is not yet implemented: select SUM() and COUNT(), and divide them");
  if (column.constant) return {.constant = *column.constant};
  // No column is looked up for the star: the source stays noColumn, which the columns of the
  // result read as count(*).
  if (column.column.columnName == "*") return {aggregationOperator};
  const colnum_t col = FindKSQLColumn(source, column.column);
  const bool needsNumbers = aggregationOperator == Operator::Sum || aggregationOperator == Operator::Max ||
                            aggregationOperator == Operator::Min;
  if (needsNumbers && source.GetColumn(col).HoldsItems())
    throw Error("$lang_messages.ERROR_KSQL_NEEDS_NUMBERS",
                {KSQLQuery::AggregationOperatorToString(aggregationOperator), source.GetColumnName(col)});
  return {aggregationOperator, col};
}

// The name after "as" wins, then the plain column name. Otherwise the name is built from the
// operator, as in COUNT(DISTINCT user).
std::string GetResultName(const KSQLSelectColumn& column) {
  if (!column.asColumnName.empty()) return column.asColumnName;
  if (column.aggregationOperator == Operator::None) return column.column.columnName;
  if (column.aggregationOperator == Operator::CountDistinct) return "COUNT(DISTINCT " + column.column.columnName + ")";
  return std::string(KSQLQuery::AggregationOperatorToString(column.aggregationOperator)) + "(" +
         column.column.columnName + ")";
}

// As "create table" names it, but with room for sets and sums.
TableColumn MakeGivenColumn(KSQLCreateColumn column, Table& source, const ResultValue& value) {
  // A set result makes the column a set whatever type was given. An "int" for a sum or count
  // becomes "int64"; other given types stay, and MakeResultColumn checks them later.
  if (GetResultType(source, value) == tct_set) column.columnType = "set";
  if (AddsUp(value.aggregationOperator) && column.columnType == "int") column.columnType = "int64";
  return MakeKSQLColumn(column);
}

TableColumn MakeColumnLikeSource(Table& source, const ResultValue& value, bool isAggregated) {
  // Covers count(*) as well as constants, as neither has a column to be like.
  if (value.source == noColumn) return MakeKSQLColumn({"constant", "int64"});
  TableColumn column = source.GetColumn(value.source);
  column.autoIncrement = false;
  // The key is taken while the column still has its table name and alias, which are cleared next.
  column.key = column.GetKey();
  column.tableName = column.tableAlias = "";
  TableColumnType type = GetResultType(source, value);
  // Integers of one or two bytes have no null, but rows without a partner do, and groups without rows.
  const bool needsRoomForNull = column.integerBytes < 4 && (source.IsJoin() || isAggregated);
  if (type == tct_set) column.SetType("set");
  if (type == tct_int && AddsUp(value.aggregationOperator)) {
    // The wide type goes first, as it has room for null too. So the sum of a two-byte column
    // becomes int64 and its maximum int, while a plain selection from a single table keeps two
    // bytes.
    column.SetType("int64");
  } else if (type == tct_int && needsRoomForNull) {
    column.SetType("int");
  }
  return column;
}

}  // namespace

std::vector<ResultValue> FindResultValues(const KSQLQuery& query, Table& source) {
  std::vector<ResultValue> values;
  for (const KSQLSelectColumn& column : query.selectColumns) values.push_back(FindValue(source, column));
  // For "select *", a query with groups sums up the number columns and puts 0 into the others, so
  // that the result still has one column for each of the source.
  for (colnum_t col = 0; query.selectAllColumns && col < source.GetNumColumns(); col++) {
    const TableColumnType type = source.GetColumnType(col);
    if (!query.aggregated) {
      values.push_back({Operator::None, col});
    } else if (type == tct_int || type == tct_float) {
      values.push_back({Operator::Sum, col});
    } else {
      values.push_back({.constant = 0});
    }
  }
  return values;
}

TableSchema MakeResultSchema(const KSQLQuery& query, Table& source, const std::vector<ResultValue>& values) {
  // Names and values are matched by position, so three named columns for two values raise an error
  // here, before createColumns[i] is used.
  if (!query.createColumns.empty() && query.createColumns.size() != values.size())
    throw Error("$lang_messages.ERROR_KSQL_COLUMN_COUNT",
                {query.createTableName, std::to_string(query.createColumns.size()), std::to_string(values.size())});
  TableSchema schema;
  for (size_t i = 0; i < values.size(); i++) {
    if (!query.createColumns.empty()) {
      schema.push_back(MakeGivenColumn(query.createColumns[i], source, values[i]));
      continue;
    }
    TableColumn& column = schema.emplace_back(MakeColumnLikeSource(source, values[i], query.aggregated));
    // The index i refers to the source here and to selectColumns in the next line, so a query must
    // have either selectAllColumns or selectColumns, not both.
    if (query.selectAllColumns) column.name = source.GetColumnName(static_cast<colnum_t>(i));
    if (!query.selectColumns.empty()) column.name = GetResultName(query.selectColumns[i]);
    // A selection, and joined tables, may have several columns of one name.
    if (!query.selectAllColumns || source.IsJoin()) column.key = std::to_string(i);
  }
  return schema;
}

TableColumn MakeKSQLColumn(const KSQLCreateColumn& created) {
  TableColumn column = {
      .name = created.columnName, .field = created.columnName, .autoIncrement = created.autoIncrement};
  column.SetType(created.columnType);
  return column;
}

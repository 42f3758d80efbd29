#include "engine/sql/result_header.h"

#include <charconv>

#include "base/errors.h"
#include "engine/sql/ksql_tables.h"

namespace {

using Operator = KSQLAggregationOperator;

bool AddsUp(Operator aggregationOperator) {
  return aggregationOperator == Operator::Sum || aggregationOperator == Operator::Count;
}

// The sum of items is 0.
ResultValue MakeValue(Table& source, colnum_t col, Operator aggregationOperator) {
  TableColumnType type = source.GetColumnType(col);
  bool hasValue = aggregationOperator != Operator::Sum || type == tct_int || type == tct_float;
  return {aggregationOperator, hasValue ? col : noColumn};
}

ResultValue FindValue(Table& source, const KSQLSelectColumn& column) {
  if (column.aggregationOperator == Operator::Avg) throw PlainError("AVG aggregation operator is not yet implemented");
  const std::string& name = column.column.columnName;
  if (name == "*") return {Operator::Count, 0};
  bool isNumber = column.column.tableName.empty() && name.find_first_not_of("0123456789") == std::string::npos;
  if (!isNumber) return MakeValue(source, FindKSQLColumn(source, column.column), column.aggregationOperator);
  ResultValue constant;
  std::from_chars(name.c_str(), name.c_str() + name.length(), constant.constant);
  return constant;
}

std::string GetResultName(const KSQLSelectColumn& column) {
  if (!column.asColumnName.empty()) return column.asColumnName;
  if (column.aggregationOperator == Operator::None) return column.column.columnName;
  return std::string(KSQLQuery::AggregationOperatorToString(column.aggregationOperator)) + "(" +
         column.column.columnName + ")";
}

// As "create table" names it, but with room for sets and sums.
TableColumn MakeGivenColumn(KSQLCreateColumn column, Table& source, const ResultValue& value) {
  if (GetResultType(source, value) == tct_set) column.columnType = "set";
  if (AddsUp(value.aggregationOperator) && column.columnType == "int") column.columnType = "int64";
  return MakeKSQLColumn(column);
}

// Integers of one or two bytes have no null, but rows without a partner do, and the maximum of nothing.
bool NeedsRoomForNull(Table& source, const ResultValue& value) {
  return source.GetColumn(value.source).integerBytes < 4 &&
         (source.IsJoin() || value.aggregationOperator != Operator::None);
}

TableColumn MakeColumnLikeSource(Table& source, const ResultValue& value) {
  if (value.source == noColumn) return MakeKSQLColumn({"constant", "int64"});
  TableColumn column = source.GetColumn(value.source);
  column.autoIncrement = false;
  column.key = column.GetKey();
  column.tableName = column.tableAlias = "";
  TableColumnType type = GetResultType(source, value);
  if (type == tct_set) column.SetType("set");
  if (type == tct_int && AddsUp(value.aggregationOperator)) {
    column.SetType("int64");
  } else if (type == tct_int && NeedsRoomForNull(source, value)) {
    column.SetType("int");
  }
  return column;
}

}  // namespace

std::vector<ResultValue> FindResultValues(const KSQLQuery& query, Table& source) {
  std::vector<ResultValue> values;
  for (const KSQLSelectColumn& column : query.selectColumns) values.push_back(FindValue(source, column));
  for (colnum_t col = 0; query.selectAllColumns && col < source.GetNumColumns(); col++)
    values.push_back(MakeValue(source, col, query.aggregated ? Operator::Sum : Operator::None));
  return values;
}

TableSchema MakeResultSchema(const KSQLQuery& query, Table& source, const std::vector<ResultValue>& values) {
  if (!query.createColumns.empty() && query.createColumns.size() != values.size())
    throw Error("$lang_messages.ERROR_KSQL_COLUMN_COUNT",
                {query.createTableName, std::to_string(query.createColumns.size()), std::to_string(values.size())});
  TableSchema schema;
  for (size_t i = 0; i < values.size(); i++) {
    if (!query.createColumns.empty()) {
      schema.push_back(MakeGivenColumn(query.createColumns[i], source, values[i]));
      continue;
    }
    TableColumn& column = schema.emplace_back(MakeColumnLikeSource(source, values[i]));
    const bool isSumOfItems = query.selectAllColumns && values[i].source == noColumn;
    if (isSumOfItems) column.name = column.field = source.GetColumnName(static_cast<colnum_t>(i));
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

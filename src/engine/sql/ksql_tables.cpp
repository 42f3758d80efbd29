/*
 * Turns the "from" part of a query into a single table and finds the columns that its names mean.
 * Tables are opened one by one and joined from left to right, the result so far being the left
 * side of the next join, so a later join can refer to columns of earlier ones. Lookups rely on the
 * table name and alias that are set on the columns at opening.
 */
#include "engine/sql/ksql_tables.h"

#include "base/debug_output.h"
#include "base/errors.h"
#include "engine/sql/row_filter.h"
#include "engine/tables/join_table.h"
#include "engine/tables/local_file_table.h"

namespace {

// Gives noColumn instead of raising, because Join tries names on tables where they may well be
// missing.
colnum_t TryFindColumn(Table& table, const KSQLColumn& column) {
  return FindColumnNumFromTableAliasAndFieldName(table, column.tableName, column.columnName);
}

std::unique_ptr<Table> Join(std::unique_ptr<Table> left, const KSQLJoin& join) {
  DebugLine(Debug::Queries, "Getting joined table ", join.joinTableName);
  std::unique_ptr<Table> right = OpenKSQLTable(left->GetDatabase(), join.joinTableName, join.joinTableAlias);
  // The two sides of the equality may stand either way round.
  const std::pair asWritten(TryFindColumn(*left, join.leftColumn), TryFindColumn(*right, join.rightColumn));
  // For "on p.itemnum = x.page" with x on the left, the pair as written is not found, but this one
  // is.
  const std::pair exchanged(TryFindColumn(*left, join.rightColumn), TryFindColumn(*right, join.leftColumn));
  const auto isFound = [](auto columns) { return columns.first != noColumn && columns.second != noColumn; };
  // "on a = b" is ambiguous when both tables have both columns. "on id = id" is not: both ways
  // give the same pair.
  const bool isAmbiguous = isFound(asWritten) && isFound(exchanged) && asWritten != exchanged;
  if (isAmbiguous || (!isFound(asWritten) && !isFound(exchanged)))
    throw Error("$lang_messages.ERROR_KSQL_JOIN_COLUMNS",
                {left->GetName(), join.joinTableName, join.leftColumn.ToText() + " = " + join.rightColumn.ToText()});
  const auto [leftColumn, rightColumn] = isFound(asWritten) ? asWritten : exchanged;

  auto joined = std::make_unique<JoinTable>(std::move(left), leftColumn, std::move(right), rightColumn);
  // The condition is tested on the joined table, so it may name columns of either side. It must
  // come before the inner join drops rows: a row that loses its partner here has to go too, while
  // a left join keeps it.
  if (join.joinCondition.type != KSQLConditionType::True)
    joined->KeepPartners(FindMatches(join.joinCondition, *joined));
  if (join.joinType == KSQLJoinType::InnerJoin) joined->DropRowsWithoutPartner();
  return joined;
}

}  // namespace

// The message lists the columns and mentions quotes because a text in double quotes is read as a
// name and ends up here.
colnum_t FindKSQLColumn(Table& table, const KSQLColumn& column) {
  colnum_t col = TryFindColumn(table, column);
  if (col != noColumn) return col;
  std::string columns;
  for (colnum_t i = 0; i < table.GetNumColumns(); i++)
    columns += std::string(i == 0 ? "" : ", ") + table.GetColumnName(i);
  throw PlainError("There is no " + column.ToText() + " in the table " + table.GetName() + ", which has: " + columns +
                   ". Texts stand in single quotes.");
}

std::unique_ptr<Table> OpenKSQLTable(DatabaseFiles& database, const std::string& name, const std::string& alias) {
  std::unique_ptr<Table> table = OpenLocalFileTable(database, name == "%main_table" ? "main_table" : name, true);
  for (colnum_t col = 0; col < table->GetNumColumns(); col++) {
    // The columns keep the name that the query uses, even when the table was opened as
    // "main_table", so that "%main_table" can still stand before a column name.
    table->GetColumn(col).tableName = name;
    table->GetColumn(col).tableAlias = alias;
  }
  return table;
}

std::unique_ptr<Table> GetJoinedTable(DatabaseFiles& database, const KSQLQuery& query) {
  std::unique_ptr<Table> table = OpenKSQLTable(database, query.selectFromTableName, query.selectFromTableAlias);
  for (const KSQLJoin& join : query.joins) table = Join(std::move(table), join);
  return table;
}

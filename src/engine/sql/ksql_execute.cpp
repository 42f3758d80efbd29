/*
 * Carries out a parsed query on an open database. Execute picks the action by the type of the
 * query: SELECT and SHOW TABLES hand a new table to the caller, while all other statements change
 * the database and return null. Tables that were written are closed before anything opens them
 * again by name. DELETE works in two passes, first marking rows in the joined tables and then
 * rewriting the one table without them.
 */
#include <algorithm>

#include "base/debug_output.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/regexp.h"
#include "engine/items/database_files.h"
#include "engine/sql/ksql_select.h"
#include "engine/sql/ksql_tables.h"
#include "engine/sql/result_header.h"
#include "engine/sql/row_filter.h"
#include "engine/tables/temporary_tables.h"

namespace {

void CreateTable(DatabaseFiles& database, const KSQLQuery& query) {
  if (Table::TableExists(database, query.createTableName))
    throw Error("$lang_messages.ERROR_KSQL_TABLE_EXISTS", {query.createTableName});
  TableSchema schema;
  // The parser lets CREATE TABLE without SELECT through only with at least one column, so the
  // schema is not empty.
  for (const KSQLCreateColumn& column : query.createColumns) schema.push_back(MakeKSQLColumn(column));
  NewLocalFileTable(database, schema, query.createTableName)->Close();
}

void CreateIndex(DatabaseFiles& database, const KSQLQuery& query) {
  std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(database, query.indexTableName, true);
  if (query.uniqueIndex) {
    table->GetIndices().AddUnique(query.indexName, query.indexColumnName);
  } else {
    table->GetIndices().Add(query.indexName, query.indexColumnName);
  }
}

// Others read it by its name as long as the database is open.
void MakeTemporary(DatabaseFiles& database, const std::string& name) {
  // Opens the table anew, so the callers must have written and closed it. The database then owns
  // the open table, and closing it drops it.
  std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(database, name, false);
  table->SetDropOnClose(true);
  database.KeepTemporaryTable(std::move(table));
}

std::unique_ptr<LocalFileTable> ShowTables(DatabaseFiles& database, const KSQLQuery& query) {
  std::unique_ptr<LocalFileTable> result =
      NewLocalFileTable(database, {{.name = "table_name", .type = tct_custom_itemnum}}, NewTemporaryTableName());
  result->SetDropOnClose(true);
  std::string wildcards = query.showTablesLike;
  // LIKE patterns become wildcards, so "log_%" turns into "log?*". A * or ? in the pattern works
  // as well, since nothing escapes it.
  std::ranges::replace(wildcards, '%', '*');
  std::ranges::replace(wildcards, '_', '?');
  Regexp pattern(WildcardToRegexp(wildcards, true));
  rownum_t row = 0;
  for (const std::string& name : ListDirectory(database.GetDirectory() + "Tables")) {
    // The result is a table of this database itself and must not list its own name. The row number
    // moves on only for names that are written, so the result has no gaps.
    if (pattern.Matches(name) && !(name == result->GetName()) && !IsHiddenSiblingName(name))
      result->SetCellText(row++, 0, name);
  }
  return result;
}

void DeleteRows(DatabaseFiles& database, const KSQLQuery& query) {
  // All marks are made before the table is opened for the change, so the condition sees every row
  // as it was.
  const std::vector<bool> isDeleted = query.FindRowsToDelete(database);
  std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(database, query.selectFromTableName, false);
  // Rows behind the last mark stay: with the marks 0, 1, 0 and four rows, rows 0, 2 and 3 are
  // kept.
  table->KeepRows([&](rownum_t row) { return row >= isDeleted.size() || !isDeleted[row]; });
  table->Close();
}

}  // namespace

std::vector<bool> KSQLQuery::FindRowsToDelete(DatabaseFiles& database) const {
  // The marks count rows of the joined table but are applied to the first table, so both must have
  // the same row numbers. An inner join can leave out rows, and the marks behind them would then
  // hit the wrong ones.
  for (const KSQLJoin& join : joins) {
    if (join.joinType != KSQLJoinType::LeftJoin) throw Error("$lang_messages.ERROR_KSQL_JOIN_OF_DELETE");
  }
  return FindMatches(whereCondition, *GetJoinedTable(database, *this));
}

std::unique_ptr<LocalFileTable> KSQLQuery::Execute(DatabaseFiles& database) const {
  if (IsDebugOn(Debug::QueryDumps)) Dump(GetDebugStream(Debug::QueryDumps));
  std::unique_ptr<LocalFileTable> table;
  switch (queryType) {
    case KSQLQueryType::Select:
      return SelectIntoNewTable(database, *this, NewTemporaryTableName(), true);
    case KSQLQueryType::CreateSelect:
      table = SelectIntoNewTable(database, *this, createTableName, false);
      // Closed first, because MakeTemporary opens the table again by its name.
      table->Close();
      if (temporary) MakeTemporary(database, createTableName);
      break;
    case KSQLQueryType::InsertSelect:
      table = OpenLocalFileTable(database, insertIntoTableName, false);
      SelectIntoTable(*this, *table);
      table->Close();
      break;
    case KSQLQueryType::CreateTable:
      CreateTable(database, *this);
      if (temporary) MakeTemporary(database, createTableName);
      break;
    case KSQLQueryType::DropTable:
      Table::DropTable(database, dropTableName, true);
      break;
    case KSQLQueryType::DeleteFrom:
      DeleteRows(database, *this);
      break;
    case KSQLQueryType::CreateIndex:
      CreateIndex(database, *this);
      break;
    case KSQLQueryType::DropIndex:
      OpenLocalFileTable(database, indexTableName, true)->GetIndices().Drop(indexName);
      break;
    case KSQLQueryType::ShowTables:
      return ShowTables(database, *this);
    // There is nothing to do: the parser has only put the text into useText.
    case KSQLQueryType::Use:
      break;
  }
  // Statements without a result end here, so callers must expect null.
  return nullptr;
}

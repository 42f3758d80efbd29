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

void CreateTable(RunContext& ctx, DatabaseFiles& database, const KSQLQuery& query) {
  TableSchema schema;
  for (const KSQLCreateColumn& column : query.createColumns) schema.push_back(MakeKSQLColumn(column));
  NewLocalFileTable(ctx, database, schema, query.createTableName)->Close(ctx);
}

void CreateIndex(RunContext& ctx, DatabaseFiles& database, const KSQLQuery& query) {
  std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(ctx, database, query.indexTableName, true);
  if (query.uniqueIndex) {
    table->GetIndices().AddUnique(query.indexName, query.indexColumnName);
  } else {
    table->GetIndices().Add(query.indexName, query.indexColumnName);
  }
}

// Others read it by its name as long as the database is open.
void MakeTemporary(RunContext& ctx, DatabaseFiles& database, const std::string& name) {
  std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(ctx, database, name, false);
  table->SetDropOnClose(true);
  database.KeepTemporaryTable(std::move(table));
}

std::unique_ptr<LocalFileTable> ShowTables(RunContext& ctx, DatabaseFiles& database, const KSQLQuery& query) {
  std::unique_ptr<LocalFileTable> result =
      NewLocalFileTable(ctx, database, {{.name = "table_name", .type = tct_custom_itemnum}}, NewTemporaryTableName());
  result->SetDropOnClose(true);
  // The pattern need not reach the end of the name.
  Regexp pattern(WildcardToRegexp((query.showTablesLike + "*"), true));
  rownum_t row = 0;
  for (const std::string& name : ListDirectory(database.GetDirectory() + "Tables")) {
    if (pattern.Matches(name) && !(name == result->GetName()) && !IsHiddenSiblingName(name))
      result->SetCellText(ctx, row++, 0, name);
  }
  return result;
}

void DeleteRows(RunContext& ctx, DatabaseFiles& database, const KSQLQuery& query) {
  const std::vector<bool> isDeleted = query.FindRowsToDelete(ctx, database);
  std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(ctx, database, query.selectFromTableName, false);
  table->KeepRows(ctx, [&](rownum_t row) { return row >= isDeleted.size() || !isDeleted[row]; });
  table->Close(ctx);
}

}  // namespace

std::vector<bool> KSQLQuery::FindRowsToDelete(RunContext& ctx, DatabaseFiles& database) const {
  for (const KSQLJoin& join : joins) {
    if (join.joinType != KSQLJoinType::LeftJoin) throw Error("$lang_messages.ERROR_KSQL_JOIN_OF_DELETE");
  }
  return FindMatches(ctx, whereCondition, *GetJoinedTable(ctx, database, *this));
}

std::unique_ptr<LocalFileTable> KSQLQuery::Execute(RunContext& ctx, DatabaseFiles& database) const {
  if (IsDebugOn(Debug::QueryDumps)) Dump(GetDebugStream(Debug::QueryDumps));
  std::unique_ptr<LocalFileTable> table;
  switch (queryType) {
    case KSQLQueryType::Select:
      return SelectIntoNewTable(ctx, database, *this, NewTemporaryTableName(), true);
    case KSQLQueryType::CreateSelect:
      table = SelectIntoNewTable(ctx, database, *this, createTableName, false);
      table->Close(ctx);
      if (temporary) MakeTemporary(ctx, database, createTableName);
      break;
    case KSQLQueryType::InsertSelect:
      table = OpenLocalFileTable(ctx, database, insertIntoTableName, false);
      SelectIntoTable(ctx, *this, *table);
      table->Close(ctx);
      break;
    case KSQLQueryType::CreateTable:
      CreateTable(ctx, database, *this);
      if (temporary) MakeTemporary(ctx, database, createTableName);
      break;
    case KSQLQueryType::DropTable:
      Table::DropTable(database, dropTableName, true);
      break;
    case KSQLQueryType::DeleteFrom:
      DeleteRows(ctx, database, *this);
      break;
    case KSQLQueryType::CreateIndex:
      CreateIndex(ctx, database, *this);
      break;
    case KSQLQueryType::DropIndex:
      OpenLocalFileTable(ctx, database, indexTableName, true)->GetIndices().Drop(ctx, indexName);
      break;
    case KSQLQueryType::ShowTables:
      return ShowTables(ctx, database, *this);
    case KSQLQueryType::Use:
      break;
  }
  return nullptr;
}

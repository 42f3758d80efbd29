/*
 * Runs a parsed KSQL query. Execute first brings the tables that the query reads up to date and
 * then branches on the kind of statement. SELECT and SHOW TABLES return a result table under a
 * generated name; the other statements work on the tables they name and return null.
 */
#include <atomic>

#include "config/node_access.h"
#include "fields/database_info.h"
#include "foundation/debug_output.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/file_replacement.h"
#include "foundation/regexp.h"
#include "foundation/system_facts.h"
#include "tables/database_items.h"
#include "tables/ksql/ksql_select.h"
#include "tables/ksql/ksql_tables.h"
#include "tables/ksql/result_header.h"
#include "tables/ksql/row_filter.h"

namespace {

// The database makes some tables from others, and only when somebody reads them.
void UpdateTables(RunContext& ctx, const KSQLQuery& query) {
  // The callback is null until the database layer sets it; tables are then read as they are.
  if (!databaseItems.updateTable) return;
  if (!query.selectFromTableName.empty()) databaseItems.updateTable(ctx, query.selectFromTableName);
  for (const KSQLJoin& join : query.joins) databaseItems.updateTable(ctx, join.joinTableName);
}

// Threads may run queries at once.
sstring GetNewResultName() {
  // The process number keeps processes apart and the atomic counter keeps threads apart: process
  // 812 makes _select_result_812_0, then _select_result_812_1.
  static std::atomic<unsigned> counter = 0;
  return "_select_result_" + std::to_string(GetProcessId()) + "_" + std::to_string(counter++);
}

void CreateTable(RunContext& ctx, const KSQLQuery& query) {
  ScopedNode header(ctx, NewNode(ctx, nullptr, "columns"));
  for (const KSQLCreateColumn& column : query.createColumns)
    header->InsertSubnode(ctx, MakeKSQLColumnNode(ctx, column));
  NewLocalFileTable(ctx, header.get(), query.createTableName)->Close(ctx);
}

void CreateIndex(RunContext& ctx, const KSQLQuery& query) {
  std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(ctx, query.indexTableName, true);
  if (query.uniqueIndex) {
    table->AddUniqueIndex(ctx, query.indexName, query.indexColumnName.view());
  } else {
    table->AddIndex(ctx, query.indexName, query.indexColumnName.view());
  }
}

std::unique_ptr<LocalFileTable> ShowTables(RunContext& ctx, const KSQLQuery& query) {
  ScopedNode header(ctx, NewNode(ctx, nullptr, "columns"));
  SetNodeString(ctx, header.get(), "table_name.table_field_type", "custom_itemnum");
  std::unique_ptr<LocalFileTable> result = NewLocalFileTable(ctx, header.get(), GetNewResultName());
  result->SetDropOnClose(true);
  // The pattern need not reach the end of the name.
  Regexp pattern(WildcardToRegexp((query.showTablesLike + "*").view(), true));
  rownum_t row = 0;
  for (const sstring& name : ListDirectory(ctx, GetDatabaseMainDirectory(ctx) + "Tables")) {
    // The result was made before the directory is listed, so it has to be left out of its own
    // list.
    if (pattern.Matches(name.view()) && !(name == result->GetName()) && !IsHiddenSiblingName(name.view()))
      result->SetCellValueAsString(ctx, row++, 0, name.view());
  }
  return result;
}

// The marks are made by row number in the joined view and applied by row number to the table
// itself, so both must number their rows alike. An inner join can leave rows out: if row 1 had no
// partner, mark 1 would belong to row 2 of the table.
void DeleteRows(RunContext& ctx, const KSQLQuery& query) {
  for (const KSQLJoin& join : query.joins) {
    if (join.joinType != KSQLJoinType::LeftJoin) RaiseMessage(ctx, "$lang_messages.ERROR_KSQL_JOIN_OF_DELETE");
  }
  std::unique_ptr<Table> view = GetJoinedTable(ctx, query);
  std::vector<bool> isDeleted = FindMatches(ctx, query.whereCondition, *view);
  // The view is given up before the table is opened for the change, so that it no longer reads
  // rows that are about to move.
  view.reset();
  std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(ctx, query.selectFromTableName, false);
  // Rows beyond the marks came in after the condition was evaluated. It never saw them, so they
  // stay.
  table->KeepRows(ctx, [&](rownum_t row) { return row >= isDeleted.size() || !isDeleted[row]; });
  table->Close(ctx);
}

}  // namespace

std::unique_ptr<LocalFileTable> KSQLQuery::Execute(RunContext& ctx) const {
  if (IsDebugOn(ctx, 'U')) Dump(ctx, GetDebugStream(ctx, DebugCategory('U')));
  UpdateTables(ctx, *this);
  std::unique_ptr<LocalFileTable> table;
  switch (queryType) {
    case KSQLQueryType::Select:
      return SelectIntoNewTable(ctx, *this, GetNewResultName());
    case KSQLQueryType::CreateSelect:
      table = SelectIntoNewTable(ctx, *this, createTableName);
      // Reached only when all rows are written; an error in the SELECT leaves before the table is
      // told to stay.
      table->SetDropOnClose(false);
      table->Close(ctx);
      break;
    case KSQLQueryType::InsertSelect:
      table = OpenLocalFileTable(ctx, insertIntoTableName, false);
      SelectIntoTable(ctx, *this, *table);
      table->Close(ctx);
      break;
    case KSQLQueryType::CreateTable:
      CreateTable(ctx, *this);
      break;
    case KSQLQueryType::DropTable:
      Table::DropTable(ctx, dropTableName, true);
      break;
    case KSQLQueryType::DeleteFrom:
      DeleteRows(ctx, *this);
      break;
    case KSQLQueryType::CreateIndex:
      CreateIndex(ctx, *this);
      break;
    case KSQLQueryType::DropIndex:
      OpenLocalFileTable(ctx, indexTableName, true)->DropIndex(ctx, indexName);
      break;
    case KSQLQueryType::ShowTables:
      return ShowTables(ctx, *this);
    case KSQLQueryType::Use:
      break;
  }
  return nullptr;
}

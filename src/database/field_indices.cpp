#include "database/field_indices.h"

#include "config/database_fields.h"
#include "config/node_access.h"
#include "config/sql_names.h"
#include "database/database.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

namespace {

bool IsIndexed(RunContext& ctx, const MainTableColumn& column, const DatabaseFieldSet& fields) {
  return column.kind == MainTableColumn::Item && fields.GetField(column.field).GetAggregation() == Aggregation::None &&
         OptionBool(ctx, fields.GetField(column.field).GetNode(), "index", true);
}

}  // namespace

std::vector<MainTableColumn> GetIndexedColumns(RunContext& ctx, const DatabaseFieldSet& fields) {
  std::vector<MainTableColumn> columns = GetMainTableColumns(ctx, fields);
  std::erase_if(columns, [&](const MainTableColumn& column) { return !IsIndexed(ctx, column, fields); });
  return columns;
}

void MakeFieldIndex(RunContext& ctx, SQLDatabase& database, LocalFileTable& mainTable, const MainTableColumn& column) {
  const std::string field = database.GetFields(ctx).GetField(column.field).GetName();
  mainTable.GetIndices().Add("mt_" + field, column.name);
  mainTable.GetIndices().Update(column.name);
}

void UpdateFieldIndices(RunContext& ctx, SQLDatabase& database) {
  if (database.IsOnServer()) return;
  const bool addsMissing = HasFieldIndices(ctx, database.GetProfile());
  if (addsMissing) StartProgressStep(ctx, indexingStep, 1);
  const std::unique_ptr<LocalFileTable> table = database.OpenMainTable();
  for (const MainTableColumn& column : GetIndexedColumns(ctx, database.GetFields(ctx))) {
    StopIfCancelled(ctx);
    if (!table->GetIndices().Update(column.name) && addsMissing) MakeFieldIndex(ctx, database, *table, column);
  }
  if (addsMissing) FinishProgressStep(ctx, indexingStep);
}

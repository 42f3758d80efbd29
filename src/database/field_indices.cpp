#include "database/field_indices.h"

#include "config/database_fields.h"
#include "config/node_access.h"
#include "config/sql_names.h"
#include "database/database.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

namespace {

bool IsIndexed(const MainTableColumn& column, const DatabaseFieldSet& fields) {
  return column.kind == MainTableColumn::Item && fields.GetField(column.field).GetAggregation() == Aggregation::None &&
         OptionBool(fields.GetField(column.field).GetNode(), "index", true);
}

}  // namespace

std::vector<MainTableColumn> GetIndexedColumns(const DatabaseFieldSet& fields) {
  std::vector<MainTableColumn> columns = GetMainTableColumns(fields);
  std::erase_if(columns, [&](const MainTableColumn& column) { return !IsIndexed(column, fields); });
  return columns;
}

void MakeFieldIndex(SQLDatabase& database, LocalFileTable& mainTable, const MainTableColumn& column) {
  const std::string field = database.GetFields().GetField(column.field).GetName();
  mainTable.GetIndices().Add("mt_" + field, column.name);
  mainTable.GetIndices().Update(column.name);
}

void UpdateFieldIndices(SQLDatabase& database) {
  if (database.IsOnServer()) return;
  const bool addsMissing = HasFieldIndices(database.GetProfile());
  if (addsMissing) StartProgressStep(database.GetContext(), indexingStep, 1);
  const std::unique_ptr<LocalFileTable> table = database.OpenMainTable();
  for (const MainTableColumn& column : GetIndexedColumns(database.GetFields())) {
    StopIfCancelled();
    if (!table->GetIndices().Update(column.name) && addsMissing) MakeFieldIndex(database, *table, column);
  }
  if (addsMissing) FinishProgressStep(database.GetContext(), indexingStep);
}

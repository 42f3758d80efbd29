/*
 * Keeps the indices of the main table's item columns in step with its rows. MakeFieldIndices adds
 * an index for each column it is given, while UpdateFieldIndices adds those that are missing only
 * where the profile asks for them. Both open the table themselves and end in UpdateIndices, which
 * goes through the columns one by one.
 */
#include "database/field_indices.h"

#include "config/database_fields.h"
#include "config/node_access.h"
#include "config/sql_names.h"
#include "database/database.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

namespace {

// Number columns and fields with an aggregation are left out. A field without an "index" option
// counts as indexed, as the default is true.
bool IsIndexed(const MainTableColumn& column, const DatabaseFieldSet& fields) {
  return column.kind == MainTableColumn::Item && fields.GetField(column.field).GetAggregation() == Aggregation::None &&
         OptionBool(fields.GetField(column.field).GetNode(), "index", true);
}

void AddIndex(SQLDatabase& database, LocalFileTable& table, const MainTableColumn& column) {
  const std::string field = database.GetFields().GetField(column.field).GetName();
  table.GetIndices().Add("mt_" + field, column.name);
}

// Those that exist.
void UpdateIndices(SQLDatabase& database, LocalFileTable& table, const std::vector<MainTableColumn>& columns) {
  TaskProgress* progress = FindTaskProgress(database.GetContext());
  table.GetIndices().CopyNewCells();
  for (size_t i = 0; i < columns.size(); i++) {
    StopIfCancelled();
    // The position is the count of columns already done: five columns report 0 to 4.
    if (progress) progress->SetPosition(static_cast<double>(i));
    table.GetIndices().Update(columns[i].name);
  }
}

}  // namespace

std::vector<MainTableColumn> GetIndexedColumns(const DatabaseFieldSet& fields) {
  std::vector<MainTableColumn> columns = GetMainTableColumns(fields);
  std::erase_if(columns, [&](const MainTableColumn& column) { return !IsIndexed(column, fields); });
  return columns;
}

void MakeFieldIndices(SQLDatabase& database, const std::vector<MainTableColumn>& columns) {
  const std::unique_ptr<LocalFileTable> table = database.OpenMainTable();
  for (const MainTableColumn& column : columns) AddIndex(database, *table, column);
  UpdateIndices(database, *table, columns);
}

void UpdateFieldIndices(SQLDatabase& database) {
  if (database.IsOnServer()) return;
  const bool addsMissing = HasFieldIndices(database.GetProfile());
  const std::unique_ptr<LocalFileTable> table = database.OpenMainTable();
  const std::vector<MainTableColumn> columns = GetIndexedColumns(database.GetFields());
  if (addsMissing) {
    StartProgressStep(database.GetContext(), indexingStep, static_cast<double>(columns.size()));
    for (const MainTableColumn& column : columns) {
      // An index that is there already must not be added again, only updated below.
      if (!table->GetIndices().Has(column.name)) AddIndex(database, *table, column);
    }
  }
  // Where the profile does not ask for indices, some of these columns may have none.
  UpdateIndices(database, *table, columns);
  if (addsMissing) FinishProgressStep(database.GetContext(), indexingStep);
}

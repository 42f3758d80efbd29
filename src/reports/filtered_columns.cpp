/*
 * Finds the columns that conditions compare, and the rows that can hold entries of a time.
 * FindRangesOfTime needs the result of FindColumns for the same table.
 */
#include "reports/filtered_columns.h"

#include "config/database_fields.h"
#include "database/main_table.h"

FilteredColumns FindColumns(RunContext& ctx, Table& table, const DatabaseFieldSet& fields) {
  FilteredColumns columns;
  columns.ofField.resize(fields.GetNumFields());
  for (const MainTableColumn& column : GetMainTableColumns(ctx, fields)) {
    colnum_t number = table.GetColumnNumber(column.name);
    // A field without a column keeps its null from the resize above.
    if (number == noColumn) continue;
    if (column.kind == MainTableColumn::LoadOrder) {
      columns.loadOrder = &table.GetColumn(number);
    } else if (column.kind == MainTableColumn::DateTime) {
      columns.time = &table.GetColumn(number);
    } else {
      columns.ofField[column.field] = &table.GetColumn(number);
    }
  }
  return columns;
}

RowRanges FindRangesOfTime(LocalFileTable& table, const FilteredColumns& columns, TimeRange time) {
  if (!columns.time || (time.first == INT64_MIN && time.last == INT64_MAX)) return allRows;
  // The number of the column is its distance from the first one, which only works within one
  // table.
  return table.FindRanges(static_cast<colnum_t>(columns.time - &table.GetColumn(0)), time.first, time.last);
}

/*
 * Opens the log entries for a query and narrows the rows to read, first by time and then by index.
 * The ranges may still hold rows that no filter lets through, so callers apply MakeCondition to
 * them.
 */
#include "reports/queried_entries.h"

#include "database/database.h"
#include "database/main_table.h"
#include "reports/indexed_rows.h"
#include "reports/server_entries.h"

namespace {

// One range for all filters together; without filters it stays noTime.
TimeRange GetTimeOfAny(const std::vector<const FilterCondition*>& filters) {
  TimeRange time = noTime;
  for (const FilterCondition* filter : filters) time.Include(filter->time);
  return time;
}

}  // namespace

QueriedEntries OpenEntries(SQLDatabase& database, const EntriesQuery& query) {
  QueriedEntries entries{.table = database.OpenMainTable()};
  entries.columns = FindColumns(*entries.table, database.GetFields());
  if (!query.hasOwnTime) {
    entries.ranges = FindRangesOfTime(*entries.table, entries.columns, GetTimeOfAny(query.filters));
  }
  // On a server the rows of this table are empty, but it knows their number and their times.
  if (SQLConnection* server = database.GetServer()) return FetchEntries(database, *server, query, entries.ranges);
  // The index is left out as well, so the ranges stay at all rows.
  if (query.hasOwnTime) return entries;
  if (const auto indexed = FindIndexedRows(*entries.table, entries.columns, query.filters))
    entries.ranges = Intersect(entries.ranges, *indexed);
  return entries;
}

QueriedEntries OpenAllEntries(SQLDatabase& database) {
  const FilterCondition everything;
  EntriesQuery query{.filters = {&everything}};
  for (const MainTableColumn& column : GetMainTableColumns(database.GetFields())) {
    // Load order need not be requested: mayAddUp is false here, so each row has it anyway.
    if (column.kind != MainTableColumn::LoadOrder) query.fields.push_back(column.field);
  }
  return OpenEntries(database, query);
}

/*
 * Finds the rows of the main table that a view shows. FindEntries makes a filter of the view,
 * resolves it, opens a source suited to it and scans that source's ranges. ResolveFilter has
 * conditions about sessions answered beforehand, as flags by row.
 */
#include "reports/entry_search.h"

#include <algorithm>

#include "config/database_fields.h"
#include "database/database.h"
#include "engine/tables/table_scan.h"
#include "reports/chosen_sessions.h"
#include "reports/queried_entries.h"
#include "reports/time_axis.h"

FilterCondition ResolveFilter(SQLDatabase& database, ReportFields& fields, const FilterCondition& condition) {
  FilterCondition resolved = ResolveFilter(condition, fields, [&](const FilterCondition& ofSessions) {
    return FindSessionRows(database, fields, ofSessions);
  });
  // Where nothing but a time is left of the condition, it says so itself.
  if (resolved.kind != FilterCondition::Kind::During) {
    // Taken from the condition as it was before resolving, so that the limits in time are known
    // beside the resolved parts.
    resolved.time = GetFilteredTime(condition, fields.fields.Numbers().dateTime);
  }
  return resolved;
}

FoundEntries FindEntries(SQLDatabase& database, const ReportView& view, std::vector<int> neededFields) {
  ReportFields fields(database);
  const FilterCondition filter = ResolveFilter(database, fields, MakeFilter(database.GetProfile(), view, {}));
  FoundEntries found{OpenEntries(database, {.filters = {&filter}, .fields = std::move(neededFields)})};
  const QueriedEntries& source = found.source;
  found.rows = FindRows(*source.table, source.ranges, source.MakeCondition(filter).get());
  return found;
}

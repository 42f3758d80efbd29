/*
 * Finds the log entries that pass the filter of a view. The filter is resolved to items of this
 * database first, then the table of entries is opened for it, and the scan goes only through the
 * ranges found there.
 */
#include "database/queries/entry_search.h"

#include <algorithm>

#include "database/database.h"
#include "database/queries/chosen_sessions.h"
#include "database/queries/queried_entries.h"
#include "database/queries/table_scan.h"
#include "database/queries/time_axis.h"
#include "fields/database_fields.h"

FilterCondition ResolveFilter(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                              const FilterCondition& condition) {
  // Conditions on sessions come back through this function as marked rows of the main table.
  FilterCondition resolved = ResolveFilter(ctx, condition, fields, [&](const FilterCondition& ofSessions) {
    return FindSessionRows(ctx, database, fields, ofSessions);
  });
  resolved.time = GetFilteredTime(condition, fields.fields.Numbers().dateTime);
  return resolved;
}

FoundEntries FindEntries(RunContext& ctx, SQLDatabase& database, const ReportView& view,
                         std::vector<int> neededFields) {
  ReportFields fields(ctx, database);
  const FilterCondition filter = ResolveFilter(ctx, database, fields, MakeFilter(ctx, fields.fields, view, {}));
  FoundEntries found{OpenEntries(ctx, database, {.filters = {&filter}, .fields = std::move(neededFields)})};
  // The condition is made from the source inside the result, which the caller keeps together with
  // its row numbers.
  const QueriedEntries& source = found.source;
  found.rows = FindRows(ctx, *source.table, source.ranges, source.MakeCondition(filter).get());
  return found;
}

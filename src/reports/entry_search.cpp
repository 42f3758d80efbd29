#include "reports/entry_search.h"

#include <algorithm>

#include "config/database_fields.h"
#include "database/database.h"
#include "engine/tables/table_scan.h"
#include "reports/chosen_sessions.h"
#include "reports/queried_entries.h"
#include "reports/time_axis.h"

FilterCondition ResolveFilter(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                              const FilterCondition& condition) {
  FilterCondition resolved = ResolveFilter(condition, fields, [&](const FilterCondition& ofSessions) {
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
  const QueriedEntries& source = found.source;
  found.rows = FindRows(*source.table, source.ranges, source.MakeCondition(filter).get());
  return found;
}

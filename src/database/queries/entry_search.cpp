#include "database/queries/entry_search.h"

#include "database/database.h"
#include "database/queries/chosen_sessions.h"
#include "database/queries/resolved_filter.h"
#include "database/queries/table_scan.h"
#include "database/queries/time_axis.h"
#include "fields/database_fields.h"

FilterCondition ResolveFilter(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                              const FilterCondition& condition) {
  FilterCondition resolved = ResolveFilter(ctx, condition, fields, [&](const FilterCondition& ofSessions) {
    return FindSessionRows(ctx, database, fields, ofSessions);
  });
  resolved.time = GetFilteredTime(condition, fields.fields.Numbers().dateTime);
  return resolved;
}

std::vector<rownum_t> FindEntries(RunContext& ctx, SQLDatabase& database, const ReportView& view) {
  ReportFields fields(ctx, database);
  const FilterCondition filter = ResolveFilter(ctx, database, fields, MakeFilter(ctx, fields.fields, view, {}));
  std::unique_ptr<LocalFileTable> table = database.OpenMainTable(ctx);
  const FilteredColumns columns = FindColumns(ctx, *table, fields.fields);
  return FindRows(ctx, *table, FindRangesOfTime(ctx, *table, columns, filter.time),
                  CompileFilter(filter, columns).get());
}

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
  FilterCondition resolved = ResolveFilter(ctx, condition, fields, [&](const FilterCondition& ofSessions) {
    return FindSessionRows(ctx, database, fields, ofSessions);
  });
  resolved.time = GetFilteredTime(condition, fields.fields.Numbers().dateTime);
  return resolved;
}

std::vector<rownum_t> FindEntries(RunContext& ctx, SQLDatabase& database, const ReportView& view) {
  ReportFields fields(ctx, database);
  const FilterCondition filter = ResolveFilter(ctx, database, fields, MakeFilter(ctx, fields.fields, view, {}));
  const QueriedEntries entries = OpenEntries(ctx, database, {.filters = {&filter}});
  std::vector<rownum_t> rows = FindRows(ctx, *entries.table, entries.ranges, entries.MakeCondition(filter).get());
  std::vector<int64_t> loadOrders(rows.size());
  entries.table->GetIntCells(ctx, rows, entries.GetNumber(*entries.columns.loadOrder), loadOrders.data());
  std::ranges::transform(loadOrders, rows.begin(), [](int64_t loadOrder) { return loadOrder - 1; });
  return rows;
}

#include "database/queries/entry_search.h"

#include "database/database.h"
#include "database/queries/chosen_sessions.h"
#include "database/queries/resolved_filter.h"
#include "database/queries/table_scan.h"

FilterCondition ResolveFilter(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                              const FilterCondition& condition) {
  return ResolveFilter(ctx, condition, fields, [&](const FilterCondition& ofSessions) {
    return FindSessionRows(ctx, database, fields, ofSessions);
  });
}

std::vector<rownum_t> FindEntries(RunContext& ctx, SQLDatabase& database, const ReportView& view) {
  ReportFields fields(ctx, database);
  const FilterCondition condition = MakeFilter(ctx, fields.fields, view, {});
  std::unique_ptr<LocalFileTable> table = database.OpenMainTable(ctx);
  const RowConditionPtr filter =
      CompileFilter(ResolveFilter(ctx, database, fields, condition), FindColumns(ctx, *table, fields.fields));
  return FindRows(ctx, *table, table->GetNumRows(), filter.get());
}

#pragma once

#include <vector>

#include "database/queries/filter_condition.h"
#include "database/queries/queried_entries.h"
#include "database/queries/report_fields.h"
#include "database/queries/report_view.h"
#include "tables/table.h"

class SQLDatabase;

// What a filter means in this database: ResolveFilter with all that it needs.
FilterCondition ResolveFilter(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                              const FilterCondition& condition);

// The log entries that the view shows, in their order, with the fields that the caller names. He has the derived tables
// in use.
struct FoundEntries {
  QueriedEntries source;
  std::vector<rownum_t> rows;  // of its table
};
FoundEntries FindEntries(RunContext& ctx, SQLDatabase& database, const ReportView& view, std::vector<int> neededFields);

#pragma once

#include <vector>

#include "database/queries/filter_condition.h"
#include "database/queries/report_fields.h"
#include "database/queries/report_view.h"
#include "tables/table.h"

class SQLDatabase;

// What a filter means in this database: ResolveFilter with all that it needs.
FilterCondition ResolveFilter(RunContext& ctx, SQLDatabase& database, ReportFields& fields,
                              const FilterCondition& condition);

// The rows of the main table that the view shows, in their order. The caller has the derived tables in use.
std::vector<rownum_t> FindEntries(RunContext& ctx, SQLDatabase& database, const ReportView& view);

#pragma once

#include <vector>

#include "engine/tables/table.h"
#include "reports/filter_condition.h"
#include "reports/queried_entries.h"
#include "reports/report_fields.h"
#include "reports/report_view.h"

class SQLDatabase;

// What a filter means in this database: ResolveFilter with all that it needs.
FilterCondition ResolveFilter(SQLDatabase& database, ReportFields& fields, const FilterCondition& condition);

// The log entries that the view shows, in their order, with the fields that the caller names. He has the derived tables
// in use.
struct FoundEntries {
  QueriedEntries source;
  std::vector<rownum_t> rows;  // of its table
};
FoundEntries FindEntries(SQLDatabase& database, const ReportView& view, std::vector<int> neededFields);

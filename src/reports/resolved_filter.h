#pragma once

#include <functional>

#include "engine/tables/row_condition.h"
#include "reports/filter_condition.h"
#include "reports/filtered_columns.h"

class ReportFields;

// A filter goes from its text to the rows in three steps: ParseStatisticsFilter reads it, ResolveFilter turns what it
// says of texts into sets of items, and CompileFilter makes it run on the columns of a table.

// Finds the rows of the main table in the sessions that a session condition asks for.
using SessionRowFinder = std::function<std::shared_ptr<const std::vector<bool>>(const FilterCondition&)>;

// Afterwards the condition consists of Everything or Nothing alone, or of All, Any, Not, HasItem, IsRow, comparisons of
// numbers, and of During where days do not decide. An item that does not exist is that of no entry.
FilterCondition ResolveFilter(const FilterCondition& condition, ReportFields& fields,
                              const SessionRowFinder& findSessionRows);

// Null when everything passes.
RowConditionPtr CompileFilter(const FilterCondition& condition, const FilteredColumns& columns);

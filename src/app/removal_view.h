#pragma once

#include "reports/report_view.h"

// Which log entries the options of this run want to be removed: without a filter all. Raises where something was meant
// as a filter that is none, as then all would go, too.
ReportView GetRemovalView(RunContext& ctx);

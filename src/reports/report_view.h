#pragma once

#include <cstdint>
#include <map>
#include <string>

class RunContext;

// What somebody wants to see of the log, in all reports.
struct ReportView {
  std::string filters;                        // see ParseStatisticsFilter
  std::map<std::string, std::string> inside;  // by field: the item of which only what is below it is shown
  int64_t now = 0;                            // for filters such as "yesterday"
};

// For actions and built-ins: the filters of the page, or else of the command line, and "volatile.breakdown".
ReportView GetCurrentView(RunContext& ctx);

#pragma once

#include <cstdint>
#include <map>
#include <string>

class RunContext;

// How a filter names items.
enum class ItemNames : uint8_t {
  Stored,    // as the database has them: "Firefox/", "/docs/"
  Typed,     // as people do, see ReportFields::FindTypedItem: "Firefox", "docs", "(no search phrase)"
  Existing,  // the same, and a name that the database does not have is an error. Dates may have no entries.
};

// What somebody wants to see of the log, in all reports.
struct ReportView {
  std::string days;                           // see FindDays; "" for all
  std::string filters;                        // see ParseStatisticsFilter; both hold
  ItemNames names = ItemNames::Stored;        // in these filters
  std::map<std::string, std::string> inside;  // by field: the item of which only what is below it is shown
  int64_t now = 0;                            // for filters such as "yesterday"
};

// For actions and built-ins: the filters of the page, or else of the command line, "volatile.dates" and
// "volatile.breakdown".
ReportView GetCurrentView(RunContext& ctx);

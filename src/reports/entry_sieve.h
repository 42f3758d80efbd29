#pragma once

#include <string>
#include <vector>

#include "reports/filter_condition.h"

// How statements call the columns of a server's main table. One that cannot be asked about is empty.
struct ServerColumns {
  std::vector<std::string> ofField;  // by database field
  std::string time;
  std::string loadOrder;
  size_t longestList;  // of numbers that it likes to look something up in
};

// What a server is asked of log entries in the place of a filter. The condition consists of numbers and times alone.
// What would be too long, or is not known to the server, lets more entries through than the filter; none does less.
struct EntrySieve {
  std::string condition;  // empty: lets all through
  bool isExact = true;    // lets through what the filter does, and nothing else
};
EntrySieve MakeEntrySieve(const FilterCondition& resolvedFilter, const ServerColumns& columns);
// For what one of several filters lets through.
EntrySieve MakeEntrySieve(const std::vector<const FilterCondition*>& resolvedFilters, const ServerColumns& columns);

#pragma once

#include <memory>
#include <vector>

#include "engine/tables/totals.h"
#include "reports/filter_condition.h"
#include "reports/report_fields.h"

class SQLDatabase;

// Numbers of the database's log entries that a report asks for: of all that pass a filter, or for each combination of
// items.
struct TotalsRequest {
  struct Key {
    int field;
    std::shared_ptr<const RowMap> rows;
  };

  std::vector<Key> keys;
  std::vector<int> numbers;                       // database fields that are added up
  std::shared_ptr<const FilterCondition> filter;  // resolved
  bool countsEntries = false;                     // GetRowCount of the answer is that of log entries

  std::unique_ptr<Totals> totals;  // the answer; its numbers are in the order of `numbers`
};

// Answers all requests. Each goes to the smallest table that knows enough: one of the cross-reference tables, or the
// main table. Each table is read once for all its requests.
void AnswerRequests(SQLDatabase& database, ReportFields& fields, const std::vector<TotalsRequest*>& requests);

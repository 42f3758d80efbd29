#pragma once

#include <memory>

#include "reports/queried_entries.h"
#include "reports/table_answer.h"

class LocalFileTable;
class SQLDatabase;

// Single log entries, the newest first, of one time those that were loaded last. The rows of the main table are in no
// order of time. So the entries of each day are counted; that tells on which days the wanted ones lie, and only these
// days are sorted.
class LogEntriesAnswer final : public ElementAnswer {
 public:
  LogEntriesAnswer(SQLDatabase& database, ReportFields& fields, const ReportElement& element, const ReportScope& scope);
  ~LogEntriesAnswer() override;

  void AddRequests(std::vector<TotalsRequest*>& requests) override;
  void GiveRows(const TakeRow& takeRow) override;
  uint64_t GetRowCount() const override { return entries.totals->GetRowCount(0); }

 private:
  struct Day {
    int64_t time, length;  // in seconds
    uint32_t item;         // 0 for entries without a date
    uint64_t count;
  };
  std::vector<Day> CountDays() const;
  struct WantedDays {
    FilterCondition filter;      // lets through all entries of these days that the report shows
    uint64_t entriesBefore = 0;  // on the days in front of them
  };
  WantedDays ChooseDays() const;
  // The rows of the wanted entries, in the order of these.
  std::vector<rownum_t> FindEntries(const QueriedEntries& source, const WantedDays& days) const;
  ReportCell ReadCell(LocalFileTable& table, rownum_t row, colnum_t col, const ReportColumn& column);

  SQLDatabase& database;
  ReportFields& fields;
  const ReportElement& element;
  TotalsRequest entries, entriesOfDays;
};

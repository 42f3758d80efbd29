#pragma once

#include <string>

#include "engine/tables/table.h"

// Shows the speed of long work on the rows of a table, in the debug output "Q". It can end the run at a row: see
// DatabaseSettings.
class RowRate {
 public:
  // The lines begin with the name of the work.
  RowRate(std::string work, rownum_t first, rownum_t end, rownum_t lastRow, const char* lastRowOption);

  void Reach(rownum_t row) {
    if (row >= nextReport) Report(row);
  }

 private:
  void Report(rownum_t row);

  const std::string work;
  const rownum_t first, end;
  const rownum_t lastRow;
  const char* lastRowOption;
  uint64_t startTime, reportTime;  // microseconds
  rownum_t reportedRow;
  rownum_t nextReport;
};

/*
 * Measures the speed of a run over rows, both since the last report and since the start, and ends
 * the run with EndOfRun when a report comes at or behind the last row. The constructor sets the
 * row of the first report, the inline Reach compares each row with it, and Report moves it on.
 */
#include "engine/tables/row_rate.h"

#include <algorithm>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/system_facts.h"
#include "engine/items/database_files.h"

namespace {

constexpr rownum_t rowsBetweenReports = 100'000;

}  // namespace

RowRate::RowRate(std::string work, rownum_t first, rownum_t end, rownum_t lastRow, const char* lastRowOption)
    : work(std::move(work)),
      first(first),
      end(end),
      lastRow(lastRow),
      lastRowOption(lastRowOption),
      startTime(GetTimeMicroseconds()),
      reportTime(startTime),
      reportedRow(first) {
  const bool isWanted = IsDebugOn(Debug::Queries) || lastRow != DatabaseSettings::noRow;
  // The greatest number keeps Reach from calling Report when nobody wants it.
  nextReport = isWanted ? first + rowsBetweenReports : static_cast<rownum_t>(-1);
}

void RowRate::Report(rownum_t row) {
  uint64_t now = GetTimeMicroseconds();
  auto perSecond = [&](rownum_t from, uint64_t since) {
    // At least 1 microsecond, against a division by zero: 100,000 rows in 250,000 microseconds are
    // 400,000 r/s.
    return (row - from) * 1'000'000 / std::max<uint64_t>(now - since, 1);
  };
  char percent[20];
  snprintf(percent, sizeof percent, "%.2f",
           100.0 * static_cast<double>(row - first) / static_cast<double>(end - first));
  DebugLine(Debug::Queries, work, " performance: ", perSecond(reportedRow, reportTime), " current r/s; ",
            perSecond(first, startTime), " avg r/s (row ", row, " in range ", first, "-", end - 1, "; ", percent,
            "% done)");
  reportedRow = row;
  reportTime = now;
  nextReport = row + rowsBetweenReports;

  // Checked in reports only: from row 0, a last row of 250,000 ends the run at 300,000 if every
  // row is reached.
  if (row < lastRow) return;
  OutputStream() << "#### DEBUG EXIT AT ROW " << row << " because volatile." << lastRowOption << "=" << lastRow
                 << std::endl;
  throw EndOfRun();
}

/*
 * Removes entries in two steps: the search ends first, with all that it opened, and only then do
 * the row numbers change.
 */
#include "reports/data_removal.h"

#include <vector>

#include "database/database.h"
#include "database/derived_tables.h"
#include "reports/entry_search.h"

namespace {

std::vector<rownum_t> FindRowsToRemove(SQLDatabase& database, const ReportView& view) {
  std::vector<rownum_t> rows;
  WithWholeTables(database, [&] {
    const DerivedTablesInUse inUse(database, DerivedTablesInUse::AllRows);
    rows = FindEntries(database, view, {}).rows;
  });
  return rows;
}

}  // namespace

uint64_t RemoveDatabaseData(SQLDatabase& database, const ReportView& view) {
  const std::vector<rownum_t> rows = FindRowsToRemove(database, view);
  if (rows.empty()) return 0;
  // One flag for each row, so that KeepRows gets its answer without a search. With rows 1 and 3 of
  // five found, 0, 2 and 4 stay.
  std::vector<bool> isRemoved(database.GetNumRows());
  for (rownum_t row : rows) isRemoved[row] = true;
  ChangeRowNumbers(database, [&] { database.KeepRows([&](rownum_t row) { return !isRemoved[row]; }); });
  return rows.size();
}

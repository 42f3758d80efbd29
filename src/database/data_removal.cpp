#include "database/data_removal.h"

#include <vector>

#include "database/database.h"
#include "database/derived_tables.h"
#include "database/queries/entry_search.h"

namespace {

std::vector<rownum_t> FindEntriesToRemove(RunContext& ctx, SQLDatabase& database, const ReportView& view) {
  const DerivedTablesInUse inUse(ctx, database);
  return FindEntries(ctx, database, view);
}

}  // namespace

uint64_t RemoveDatabaseData(RunContext& ctx, SQLDatabase& database, const ReportView& view) {
  {
    const FileLock lock = LockDerivedTables(ctx, database.GetProfile());
    database.BringRowsHere(ctx, 0);
  }
  const std::vector<rownum_t> entries = FindEntriesToRemove(ctx, database, view);
  if (entries.empty()) return 0;
  std::vector<bool> isRemoved(database.GetNumRows());
  for (rownum_t row : entries) isRemoved[row] = true;
  ChangeRowNumbers(ctx, database, [&] { database.KeepRows(ctx, [&](rownum_t row) { return !isRemoved[row]; }); });
  return entries.size();
}

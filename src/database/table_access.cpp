/*
 * Opens tables on the condition that they have enough rows, and reads them in blocks.
 * OpenToContinue asks HasRows first, so a missing table or an unreadable description gives null
 * there and no error.
 */
#include "database/table_access.h"

#include <algorithm>

#include "base/errors.h"
#include "tasks/safe_points.h"

bool HasRows(DatabaseFiles& files, std::string_view name, rownum_t numRows) {
  if (!Table::TableExists(files, name)) return false;
  try {
    return OpenLocalFileTable(files, name, true)->GetNumRows() >= numRows;
  } catch (const Error&) {
    return false;  // its description is missing or damaged
  }
}

std::unique_ptr<LocalFileTable> OpenToContinue(DatabaseFiles& files, std::string_view name, rownum_t numRows) {
  if (!HasRows(files, name, numRows)) return nullptr;
  auto table = OpenLocalFileTable(files, name, false);
  table->CutRows(numRows);
  return table;
}

void ForEachBlock(const LocalFileTable& table, RowRange range, const RowBlockBody& body) {
  constexpr rownum_t rowsAtOnce = 2048;
  // One buffer serves all blocks, so a body must not keep its row pointer after it returns.
  std::vector<char> buffer;
  const rownum_t end = std::min(range.end, table.GetNumRows());
  // A range of 5000 rows comes as blocks of 2048, 2048 and 904.
  for (rownum_t first = range.first; first < end; first += rowsAtOnce) {
    StopIfCancelled();
    const size_t count = std::min(rowsAtOnce, end - first);
    body(table.RequireRows(first, count, buffer), first, count);
  }
}

/*
 * Hands out the next number of each column that counts by itself. Take looks a column's first
 * number up through Find, which joins what the table info notes with a scan of the rows behind it,
 * and from then on counts in memory. Save notes these numbers with the row count, where a later
 * Find starts.
 */
#include "engine/tables/next_numbers.h"

#include <algorithm>

#include "base/errors.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/table_info.h"

NextNumbers::NextNumbers(LocalFileTable& table) : table(table), next(table.GetNumColumns()) {}

int64_t NextNumbers::Take(colnum_t col) {
  int64_t& number = next[col];
  if (number == 0) number = Find(col);
  uint32_t bytes = table.GetColumn(col).integerBytes;
  // The largest value that fits the cell is not given out: with one byte the limit is 127, so 126
  // is the last number.
  if (number >= (int64_t{1} << (8 * bytes - 1)) - 1)
    throw Error("$lang_messages.ERROR_AUTO_INCREMENT_FULL", {table.GetColumnName(col), table.GetName()});
  return number++;
}

// Continues behind what was noted, and behind what a writer used that was killed before it could note it.
int64_t NextNumbers::Find(colnum_t col) {
  const TableInfo info(table.GetDirectory(), TableInfo::Look);
  int64_t number = 1;
  auto noted = info.nextNumbers.find(table.GetColumn(col).GetKey());
  if (noted == info.nextNumbers.end()) noted = info.nextNumbers.find(table.GetColumnName(col));
  if (noted != info.nextNumbers.end()) number = std::max(number, noted->second);
  for (rownum_t row = info.rowsCounted; row < table.GetNumRows(); row++) {
    int64_t value = table.GetIntCell(row, col);
    number = std::max(number, value + 1);
  }
  return number;
}

bool NextNumbers::HaveChanged() const {
  return std::ranges::any_of(next, [](int64_t number) { return number != 0; });
}

void NextNumbers::Save() {
  if (!HaveChanged()) return;
  // Columns not asked yet must be looked up too: rowsCounted moves to the end below, so a later
  // Find would skip their rows.
  for (colnum_t col = 0; col < next.size(); col++) {
    if (table.GetColumn(col).autoIncrement && next[col] == 0) next[col] = Find(col);
  }
  TableInfo info(table.GetDirectory(), TableInfo::Change);
  for (colnum_t col = 0; col < next.size(); col++) {
    if (next[col] != 0) info.nextNumbers[table.GetColumn(col).GetKey()] = next[col];
  }
  info.rowsCounted = table.GetNumRows();
  info.Write();
}

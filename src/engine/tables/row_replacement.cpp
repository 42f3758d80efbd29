/*
 * Takes rows away from a table, either by cutting the end off its data file or by writing the rows
 * that stay to a new file and renaming it over the old one. Both ways first discard what was
 * stored about the rows that go, and then change the data. Clear and KeepRows share the second
 * way: GetNewDataPath, then a complete file, then ReplaceRows, which opens the table again.
 */
#include <cerrno>

#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/table_info.h"

void LocalFileTable::RequireWritable() {
  if (readOnly) throw PlainError("Attempt to change the rows of table " + name + ", which was opened for reading");
}

// Must run before the rows are cut, so that no stored knowledge speaks of rows that are gone.
void LocalFileTable::ForgetLastRows(rownum_t first) {
  {
    TableInfo info(directory, TableInfo::Change);
    if (info.CutRows(first)) info.Write();
  }
  bounds->CutRows(first);
  indices.CutRows(first);
}

void LocalFileTable::CutRows(rownum_t count) {
  RequireWritable();
  if (count >= numRows) return;
  ForgetLastRows(count);
  if (count < savedRows) {
    savedRows = count;
    // The flag is cleared first, so MarkSavedRows starts as if there were no mark and records the
    // smaller number.
    if (std::exchange(isMarked, false)) MarkSavedRows();
  }
  data->Truncate(count * rowSize);
  numRows = count;
  rowsInFile = std::min(rowsInFile, count);
}

// --- A new version of the rows is written beside data.tbl and takes its place when it is complete. Who has the old one
// open keeps it.

std::string LocalFileTable::GetNewDataPath() {
  RequireWritable();
  std::string path = directory + "/data.tbl.new";
  DeleteFileRetry(path);  // a writer that was killed may have left one
  return path;
}

void LocalFileTable::ReplaceRows(const std::string& newDataPath) {
  if (!dropOnClose) {
    for (ColumnFiles& files : columnFiles) files.SaveLists();
  }
  TableInfo info(directory, TableInfo::Change);
  // Rows may get other numbers, so nothing known about the old ones is kept, not even for those
  // that stay.
  if (info.CutRows(0)) info.Write();
  bounds->Forget();
  // Goes before the rename, or a count of the old rows could stand beside the new data.
  if (isMarked) DeleteFileRetry(directory + "/saved_rows");
  std::string dataPath = directory + "/data.tbl";
  if (PutInPlaceWithoutFlush(newDataPath, dataPath) != 0)
    throw Error("$lang_messages.ERROR_RENAME_FILE", {newDataPath, dataPath, SystemErrorText(errno)});
  OpenRows();
}

void LocalFileTable::Clear() {
  std::string newDataPath = GetNewDataPath();
  ScopedFile(newDataPath, "wb").Close();
  ReplaceRows(newDataPath);
}

void LocalFileTable::KeepRows(const std::function<bool(rownum_t)>& isKept, colnum_t rowCounter) {
  std::string newDataPath = GetNewDataPath();
  CachingBuffer kept(newDataPath, false);
  const char* rows = GetRows();
  std::vector<char> keptRow(rowSize);
  int64_t count = 0;
  for (rownum_t row = 0; row < numRows; row++) {
    if (!isKept(row)) continue;
    memcpy(keptRow.data(), rows + row * rowSize, rowSize);
    count++;
    // Counts the kept rows from 1: if rows 0, 2 and 5 stay, they get 1, 2 and 3. The change is
    // made in the copy, so the old rows stay as they are.
    if (rowCounter != noColumn) WriteIntCell(keptRow.data(), GetColumn(rowCounter), count);
    kept.Write(kept.GetFileSize(), keptRow.data(), rowSize);
  }
  // The buffer is still alive during ReplaceRows, so its contents must be in the file before that
  // is opened as the table.
  kept.Flush();
  ReplaceRows(newDataPath);
}

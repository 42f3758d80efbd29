#include "engine/tables/local_file_table.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <queue>

#include "base/debug_output.h"
#include "base/descriptor.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "base/threads.h"
#include "engine/items/database_files.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/sort_entries.h"
#include "engine/tables/sort_values.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/table_directory.h"
#include "engine/tables/table_info.h"

// The directory of a table:
//
//   header.cfg          the columns: see table_schema.h
//   data.tbl            the rows
//   data.tbl.sums       see file_sums.cpp
//   saved_rows          the number of rows that count, as text, while a writer is adding others behind them
//   bounds.dat          see column_bounds.cpp
//   info.cfg            see table_info.h; info.lock keeps its writers apart
//   indices/<name>/     see table_indices.cpp
//   sets/<column>/      the IntegerLists of a set column
//   itemnums/<field>/   the ItemNums of a custom_itemnum column
//
// data.tbl has no header. All rows have the same size, and row r begins at byte r x size. The cells of a row follow one
// another without gaps, little-endian:
//
//   int8 1, int16 2, int and int32 4, int64 8 bytes;  float 8, as IEEE says;
//   database_itemnum and custom_itemnum 4, the number of the item;  set 4, the number of its list
//
// A writer adds whole rows to the file, and what they refer to before them. A part of a row at the end of the file was
// left by one that was killed, and does not count.
static_assert(std::endian::native == std::endian::little);

namespace {

constexpr const char* headerName = "/header.cfg";
constexpr const char* dataName = "/data.tbl";
constexpr const char* savedRowsName = "/saved_rows";

constexpr size_t mostWaitingBytes = 512 << 10;  // the buffer writes rows by itself when it has twice as many
constexpr size_t windowBytes = 256 << 10;

}  // namespace

std::unique_ptr<LocalFileTable> NewLocalFileTable(DatabaseFiles& database, TableSchema schema, std::string_view name) {
  std::unique_ptr<LocalFileTable> table(new LocalFileTable(database, name, std::move(schema), false));
  std::string newDirectory = HiddenSiblingPath(table->directory);
  CreateParentDirectories(newDirectory + "/");
  WriteTemporaryFile(WriteTableSchema(table->GetSchema()), newDirectory + headerName);
  ScopedFile(newDirectory + dataName, "wb").Close();
  ReplaceTableDirectory(table->directory, newDirectory);
  table->isNew = true;
  table->directoryWatch = std::make_unique<FileWatch>(table->directory);
  table->OpenRows();
  return table;
}

// A power failure can leave nothing of the header, or zeros in it.
static TableSchema ReadHeader(std::string_view name, std::string_view header, const std::string& path) {
  if (Contains(header, '\0')) Table::RaiseDamaged(name);
  try {
    return ReadTableSchema(header, path);
  } catch (const Error& error) {
    const bool isBrokenText = !error.key.empty();  // else it comes from another kind of machine, or is too old
    if (name == "main_table" && !isBrokenText) throw;
    Table::RaiseDamaged(name);
  }
}

std::unique_ptr<LocalFileTable> OpenLocalFileTable(DatabaseFiles& database, std::string_view name, bool readOnly) {
  const std::string directory = GetTableDirectory(database, name);
  const std::string headerPath = directory + headerName;
  while (Table::TableExists(database, name)) {
    auto watch = std::make_unique<FileWatch>(directory);
    const std::string header = ReadFileIfExists(headerPath).value_or("");
    if (header.empty() && watch->IsReplaced()) continue;
    TableSchema schema = ReadHeader(name, header, headerPath);
    std::unique_ptr<LocalFileTable> table(new LocalFileTable(database, name, std::move(schema), readOnly));
    table->directoryWatch = std::move(watch);
    table->OpenRows();
    // The rows of a new table do not fit the header of the old one.
    if (table->directoryWatch->IsReplaced()) continue;
    return table;
  }
  throw Error("$lang_messages.ERROR_TABLE_DOES_NOT_EXIST", {name});
}

LocalFileTable::LocalFileTable(DatabaseFiles& database, std::string_view name, TableSchema schema, bool readOnly)
    : Table(database, name, std::move(schema)),
      readOnly(readOnly),
      directory(GetTableDirectory(database, name)),
      nextNumbers(*this),
      indices(*this) {
  for (colnum_t col = 0; col < GetNumColumns(); col++) {
    TableColumn& column = GetColumn(col);
    column.offset = static_cast<uint32_t>(rowSize);
    rowSize += column.type == tct_float ? sizeof(double) : column.integerBytes;
    columnFiles.emplace_back(*this, col);
  }
}

// --- Opening, saving and closing

void LocalFileTable::OpenRows() {
  std::optional<std::string> mark;
  do {
    dataWatch.emplace(directory + dataName);
    data.emplace(directory + dataName, readOnly);
    mark = ReadFileIfExists(directory + savedRowsName);
  } while (dataWatch->IsReplaced());
  numRows = rowSize == 0 ? 0 : data->GetFileSize() / rowSize;
  const rownum_t limit = readOnly ? database.GetRowLimit(name) : DatabaseFiles::noLimit;
  if (limit != DatabaseFiles::noLimit) {
    numRows = std::min(numRows, limit);  // who sets one knows which rows are complete, also before they are saved
  } else if (mark) {
    numRows = std::min<rownum_t>(numRows, strtoull(mark->c_str(), nullptr, 10));
  }
  rowsInFile = savedRows = numRows;
  isMarked = mark.has_value();
  bounds.emplace(*this, rowSize, directory);
  window.clear();
  OpenSums();
  if (!readOnly) {
    if (mark) ForgetLastRows(numRows);
    data->Truncate(numRows * rowSize);  // a writer that was killed may have left others, and a part of one
  }
  indices.SetRows(numRows);
}

void LocalFileTable::OpenSums() {
  sums.reset();
  if (dropOnClose || !database.HasSums(name)) return;
  sums.emplace(directory + dataName, data->GetDescriptor());
  const uint64_t end = std::min(numRows, database.GetSumLimit(name)) * rowSize;
  if (!readOnly && !sums->Cut(end)) RaiseChangedRows();
  sums->SetEnd(end);
}

void LocalFileTable::RaiseChangedRows() const {
  if (name == "main_table") throw Error("$lang_messages.ERROR_ENTRIES_CHANGED", {directory + dataName});
  throw DamagedFile("$lang_messages.ERROR_TABLE_CHANGED", {directory + dataName});
}

LocalFileTable::~LocalFileTable() {
  if (isClosed) return;
  const bool isOwn = !readOnly && directoryWatch && !directoryWatch->IsReplaced();
  CloseFiles();
  if (!isOwn) return;
  if (isNew || dropOnClose) {
    DeleteDirectoryTree(directory, {.raiseOnFailure = false});
  } else {
    GiveBackSpace();
  }
}

// The disk may be full. Nobody reads the rows behind the saved ones.
void LocalFileTable::GiveBackSpace() {
  const std::string dataPath = directory + dataName;
  if (isMarked && !AreRowsReplaced()) (void)!truncate(dataPath.c_str(), static_cast<off_t>(savedRows * rowSize));
  for (const char* unfinished : {".new", ".runs"}) unlink((dataPath + unfinished).c_str());
}

void LocalFileTable::Close() {
  if (isClosed) return;
  // Of a table that was dropped meanwhile nothing must reach the one that has its name now.
  if (!readOnly && !dropOnClose && !AreRowsReplaced()) Save();
  CloseFiles();
  if (dropOnClose) DeleteDirectoryTree(directory);
}

void LocalFileTable::SetDropOnClose(bool drop) {
  dropOnClose = drop;
  if (!drop) return;
  directoryWatch->Hold();
  sums.reset();
}

void LocalFileTable::CloseFiles() {
  isClosed = true;
  columnFiles.clear();
  indices.Close();
  data.reset();
}

void LocalFileTable::Save() {
  for (ColumnFiles& files : columnFiles) files.SaveItems();
  // The rows must not count before all that can go wrong is done.
  bool notesFollow = nextNumbers.HaveChanged() || numRows >= ColumnBounds::rowsPerBlock;
  if (notesFollow && numRows > rowsInFile) MarkSavedRows();
  WriteRows();
  nextNumbers.Save();
  bounds->Save();
  if (isMarked) DeleteFileRetry(directory + savedRowsName);
  isMarked = isNew = false;
  savedRows = numRows;
}

// To have all rows in one piece, or to make room for more.
void LocalFileTable::Flush() {
  if (numRows == rowsInFile) return;
  MarkSavedRows();
  WriteRows();
}

// Sets first: a row must not refer to one that is lost when the process is killed now.
void LocalFileTable::WriteRows() {
  if (!dropOnClose) {
    for (ColumnFiles& files : columnFiles) files.SaveLists();
    bounds->AddRows(*data, rowsInFile, numRows);
  }
  if (sums) sums->Extend(rowsInFile * rowSize);  // no piece has old rows and new ones, which may be cut off again
  const std::string_view written = data->Flush();
  rowsInFile = numRows;
  if (sums) sums->Extend(rowsInFile * rowSize, written);
}

void LocalFileTable::MarkSavedRows() {
  if (dropOnClose || isMarked) return;
  WriteTemporaryFile(std::to_string(savedRows), directory + savedRowsName);
  isMarked = true;
}

// --- Rows

const char* LocalFileTable::GetRow(rownum_t row) {
  if (row >= numRows)
    throw PlainError("Internal: attempt to read row " + std::to_string(row) + " of table " + name +
                     ", which has only " + std::to_string(numRows) + " rows");
  RequireWhole(row, 1);
  return data->GetBytes(row * rowSize, rowSize);
}

const char* LocalFileTable::GetRows(rownum_t firstNeeded) {
  if (numRows == 0) return "";
  if (firstNeeded < numRows) RequireWhole(firstNeeded, numRows - firstNeeded);
  Flush();
  return data->GetBytes(0, numRows * rowSize);
}

const char* LocalFileTable::GetManyRows() {
  constexpr uint64_t bytesOfThread = 16 << 20;  // for which one is worth its beginning
  const size_t threads = std::clamp<size_t>(numRows * rowSize / bytesOfThread, 1, GetThreadCount());
  RunSideBySide(threads, [&](size_t thread) {
    const rownum_t first = numRows * thread / threads, end = numRows * (thread + 1) / threads;
    RequireWhole(first, end - first);
  });
  return GetRows();
}

const char* LocalFileTable::ReadRows(rownum_t first, size_t count, std::vector<char>& buffer) const {
  RequireWhole(first, count);
  if (buffer.size() < count * rowSize) buffer.resize(count * rowSize);
  return data->TryRead(first * rowSize, buffer.data(), count * rowSize) ? buffer.data() : nullptr;
}

const char* LocalFileTable::RequireRows(rownum_t first, size_t count, std::vector<char>& buffer) const {
  const char* rows = ReadRows(first, count, buffer);
  if (!rows) throw Error("$lang_messages.ERROR_READING_MAPPED_FILE", {directory + dataName, SystemErrorText(errno)});
  return rows;
}

char* LocalFileTable::GetRowForWriting(rownum_t row) {
  if (row >= numRows) return AddRowsAt(row, 1);
  if (row < rowsInFile) {
    indices.PrepareChange(row);
    bounds->PrepareChange(row);
    if (sums) sums->Forget();
  }
  return data->GetBytesForWriting(row * rowSize, rowSize);
}

char* LocalFileTable::AddRows(rownum_t count) {
  return AddRowsAt(numRows, count);
}

// Rows that are left out on the way there are 0, too.
char* LocalFileTable::AddRowsAt(rownum_t first, rownum_t count) {
  constexpr uint64_t largestFile = uint64_t{1} << 60;
  if (rowSize == 0 || first + count > largestFile / rowSize) throw InternalError();
  if ((first + count - rowsInFile) * rowSize > mostWaitingBytes) Flush();
  if ((first - rowsInFile) * rowSize > mostWaitingBytes) MarkSavedRows();  // the file grows up to there at once
  char* rows = data->GetBytesForWriting(first * rowSize, count * rowSize);
  numRows = first + count;
  return rows;
}

// --- Cells

int64_t LocalFileTable::GetIntCell(rownum_t row, colnum_t col) {
  int64_t value = ReadIntCell(GetRow(row), GetColumn(col));
  if (GetColumnType(col) != tct_set || value == 0) return value;
  return static_cast<int64_t>(GetSetColumnIntegerLists(col).CountValues(static_cast<uint32_t>(value)));
}

uint32_t LocalFileTable::GetSetCellListNum(rownum_t row, colnum_t col) {
  return static_cast<uint32_t>(ReadIntCell(GetRow(row), GetColumn(col)));
}

double LocalFileTable::GetFloatCell(rownum_t row, colnum_t col) {
  return ReadCell<double>(GetRow(row), GetColumn(col));
}

// Memory that holds these rows. Rows that lie close together are read in one go, with some that follow them: the next
// ones are often asked for soon, and so are other columns of these.
LocalFileTable::RowsInMemory LocalFileTable::FindInMemory(std::span<const rownum_t> rows) {
  if (!readOnly || rows.empty()) return {GetRows(), 0};
  auto [first, last] = std::ranges::minmax(rows);
  if (last >= numRows) GetRow(last);  // raises
  if (first >= firstInWindow && last < firstInWindow + window.size() / rowSize) return {window.data(), firstInWindow};
  if (last - first > 4 * rows.size()) return {GetRows(), 0};
  rownum_t count = std::min(std::max(last - first + 1, windowBytes / rowSize), numRows - first);
  window.resize(count * rowSize);
  firstInWindow = first;
  return {RequireRows(first, count, window), first};
}

template <class Cell, class Value, class Test>
static void ReadCells(const char* cells, rownum_t first, size_t rowSize, std::span<const rownum_t> rows,
                      const TableColumn& column, Value* values, Test isNull) {
  for (rownum_t row : rows) {
    Cell cell = ReadCell<Cell>(cells + (row - first) * rowSize, column);
    *values++ = isNull(cell) ? static_cast<Value>(nullInt) : cell;
  }
}

void LocalFileTable::GetIntCells(std::span<const rownum_t> rows, colnum_t col, int64_t* values) {
  const TableColumn& column = GetColumn(col);
  if (column.type == tct_set) return Table::GetIntCells(rows, col, values);
  auto [cells, first] = FindInMemory(rows);
  const auto hasNoNull = [](auto) { return false; };
  switch (column.integerBytes) {
    case 1:
      return ReadCells<int8_t>(cells, first, rowSize, rows, column, values, hasNoNull);
    case 2:
      return ReadCells<int16_t>(cells, first, rowSize, rows, column, values, hasNoNull);
    case 8:
      return ReadCells<int64_t>(cells, first, rowSize, rows, column, values, hasNoNull);
  }
  if (column.HoldsItems()) {
    const auto isNoItem = [](int32_t item) { return item == 0 || item == nullInt32; };
    return ReadCells<int32_t>(cells, first, rowSize, rows, column, values, isNoItem);
  }
  ReadCells<int32_t>(cells, first, rowSize, rows, column, values, [](int32_t cell) { return cell == nullInt32; });
}

void LocalFileTable::GetFloatCells(std::span<const rownum_t> rows, colnum_t col, double* values) {
  auto [cells, first] = FindInMemory(rows);
  ReadCells<double>(cells, first, rowSize, rows, GetColumn(col), values, [](double) { return false; });
}

void LocalFileTable::SetIntCell(rownum_t row, colnum_t col, int64_t value) {
  const TableColumn& column = GetColumn(col);
  if (value == nullInt && column.autoIncrement) value = nextNumbers.Take(col);
  WriteIntCell(GetRowForWriting(row), column, value);
}

void LocalFileTable::SetFloatCell(rownum_t row, colnum_t col, double value) {
  WriteCell(GetRowForWriting(row), GetColumn(col), value);
}

// --- Items and sets

std::string LocalFileTable::GetFilesDirectory() const {
  if (!readOnly) return directory;
  // They are opened late: by then another table may have the name of the one that a reader has open, whose own files
  // have been moved away and stay for a while.
  std::string own = GetLastingDirectory();
  if (!FileExists(own + headerName)) throw Error("$lang_messages.ERROR_TABLE_DOES_NOT_EXIST", {name});
  return own;
}

ItemNums& LocalFileTable::GetColumnItemNums(colnum_t col) {
  return columnFiles[col].GetItemNums();
}

IntegerLists& LocalFileTable::GetSetColumnIntegerLists(colnum_t col) {
  return columnFiles[col].GetLists();
}

// The list of a set cell, which gets one if it has none.
uint32_t LocalFileTable::GetListForWriting(rownum_t row, colnum_t col) {
  char* cells = GetRowForWriting(row);
  uint32_t listnum = static_cast<uint32_t>(ReadIntCell(cells, GetColumn(col)));
  if (listnum != 0) return listnum;
  listnum = columnFiles[col].GetFreeListNum();
  WriteIntCell(cells, GetColumn(col), listnum);
  return listnum;
}

uint32_t LocalFileTable::AddSet(colnum_t col, std::span<const int32_t> values) {
  return values.empty() ? 0 : columnFiles[col].GetListsForWriting().AddList(values);
}

void LocalFileTable::AddSetValue(rownum_t row, colnum_t col, int32_t value) {
  if (GetColumnType(col) != tct_set)
    throw PlainError("Internal: Attempt to add set value to column " + std::to_string(col) + " of table " + name +
                     ", but that column is not a SET column");
  uint32_t listnum = GetListForWriting(row, col);
  columnFiles[col].GetListsForWriting().Append(listnum, value);
}

void LocalFileTable::MergeSetCell(rownum_t row, colnum_t col, Table& other, rownum_t otherRow, colnum_t otherCol) {
  if (GetColumnType(col) != tct_set)
    throw PlainError("Internal: Attempt to do set merge to non-set column " + std::to_string(col) + " of table " +
                     name);
  if (other.GetColumnType(otherCol) != tct_set)
    throw PlainError("Internal: Attempt to do set merge from non-set column " + std::to_string(otherCol) +
                     " of table " + other.GetName());
  uint32_t otherListnum = other.GetSetCellListNum(otherRow, otherCol);
  if (otherListnum == 0) return;
  uint32_t listnum = GetListForWriting(row, col);
  columnFiles[col].GetListsForWriting().MergeListFrom(listnum, other.GetSetColumnIntegerLists(otherCol), otherListnum);
}

RowRanges LocalFileTable::FindRanges(colnum_t col, int64_t least, int64_t most) {
  RowRanges ranges = numRows < ColumnBounds::rowsPerBlock ? allRows : bounds->Find(col, least, most);
  return AreRowsReplaced() ? allRows : ranges;  // the file may be that of other rows
}

void LocalFileTable::Verify() {
  DebugLine(Debug::Queries, "Verifying table ", name);
  if (GetNumColumns() == 0) throw PlainError("Table " + name + " failed verification");
}

std::vector<std::string> LocalFileTable::FindChangedFiles() {
  std::vector<std::string> changed;
  if (sums && !sums->IsWhole(0, numRows * rowSize)) changed.push_back(directory + dataName);
  for (ColumnFiles& files : columnFiles) {
    for (std::string& path : files.FindChangedFiles()) changed.push_back(std::move(path));
  }
  return changed;
}

void LocalFileTable::DeleteSums() const {
  FileSums::Delete(directory + dataName);
}

// --- Cutting rows off the end

void LocalFileTable::RequireWritable() {
  if (readOnly) throw PlainError("Attempt to change the rows of table " + name + ", which was opened for reading");
}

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
    if (std::exchange(isMarked, false)) MarkSavedRows();
  }
  if (sums && !sums->Cut(count * rowSize)) RaiseChangedRows();
  data->Truncate(count * rowSize);
  numRows = count;
  rowsInFile = std::min(rowsInFile, count);
}

// --- A new version of the rows is written beside data.tbl and takes its place when it is complete. Who has the old one
// open keeps it.

std::string LocalFileTable::GetNewDataPath() {
  RequireWritable();
  std::string path = directory + dataName + ".new";
  DeleteFileRetry(path);  // a writer that was killed may have left one
  return path;
}

void LocalFileTable::ReplaceRows(const std::string& newDataPath) {
  if (!dropOnClose) {
    for (ColumnFiles& files : columnFiles) files.SaveLists();
  }
  TableInfo info(directory, TableInfo::Change);
  if (info.CutRows(0)) info.Write();
  bounds->Forget();
  if (isMarked) DeleteFileRetry(directory + savedRowsName);
  if (sums) sums->Forget();
  std::string dataPath = directory + dataName;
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
    if (rowCounter != noColumn) WriteIntCell(keptRow.data(), GetColumn(rowCounter), count);
    kept.Write(kept.GetFileSize(), keptRow.data(), rowSize);
  }
  kept.Flush();
  // The old rows may be the only ones: a power failure must find one version whole.
  if (!dropOnClose) FlushChangedFiles(directory, 0);
  ReplaceRows(newDataPath);
}

// --- Sorting. Large tables are sorted in runs, which bounds the memory. The runs lie one after the other in a file of
// their own and are merged into the new data.tbl.

namespace {

struct RowSorter {
  size_t rowSize;
  std::vector<SortValues> keys = {};
  struct Entry {
    uint64_t value;  // of the key
    uint32_t row;
  };
  std::vector<Entry> entries = {}, room = {};

  // Appends the rows to the file in their order.
  void WriteSorted(const char* rows, uint32_t count, CachingBuffer& target) {
    entries.resize(count);
    for (uint32_t i = 0; i < count; i++) entries[i].row = i;
    // The key that decides comes last: the others are the order that it leaves as it is.
    for (auto key = keys.rbegin(); key != keys.rend(); ++key) {
      for (Entry& entry : entries) entry.value = key->Get(rows + entry.row * rowSize);
      SortByKey(entries, room, &Entry::value);
    }
    uint64_t position = target.GetFileSize();
    constexpr uint32_t ahead = 16;  // rows to fetch from memory before they are needed
    for (uint32_t i = 0; i < count; i++, position += rowSize) {
      __builtin_prefetch(rows + entries[std::min(i + ahead, count - 1)].row * rowSize);
      target.Write(position, rows + entries[i].row * rowSize, rowSize);
    }
  }

  void MergeRuns(CachingBuffer& buffer, rownum_t numRows, rownum_t rowsPerRun, CachingBuffer& target) {
    const char* runs = buffer.GetBytes(0, numRows * rowSize);
    struct Head {
      uint64_t value;  // of the first key
      const char* row;
      const char* end;
    };
    auto comesLater = [&](const Head& a, const Head& b) {
      if (a.value != b.value) return a.value > b.value;
      for (size_t i = 1; i < keys.size(); i++) {
        uint64_t valueOfA = keys[i].Get(a.row), valueOfB = keys[i].Get(b.row);
        if (valueOfA != valueOfB) return valueOfA > valueOfB;
      }
      return a.row > b.row;
    };
    std::priority_queue<Head, std::vector<Head>, decltype(comesLater)> heads(comesLater);
    auto push = [&](const char* row, const char* end) {
      if (row != end) heads.push({keys[0].Get(row), row, end});
    };
    for (rownum_t first = 0; first < numRows; first += rowsPerRun)
      push(runs + first * rowSize, runs + std::min(first + rowsPerRun, numRows) * rowSize);

    for (rownum_t row = 0; !heads.empty(); row++) {
      if (row % rowsPerRun == 0) buffer.ReleaseMemory();
      Head head = heads.top();
      heads.pop();
      target.Write(row * rowSize, head.row, rowSize);
      push(head.row + rowSize, head.end);
    }
  }
};

}  // namespace

void LocalFileTable::SortInRuns(const std::vector<SortKey>& keys, rownum_t rowsPerRun) {
  std::string newDataPath = GetNewDataPath();
  RowSorter sorter{rowSize};
  for (const SortKey& key : keys) {
    if (key.column >= GetNumColumns())
      throw PlainError("The table " + name + " has no column " + std::to_string(key.column));
    sorter.keys.emplace_back(*this, key);
  }
  if (numRows < 2 || keys.empty()) return;
  const char* rows = GetRows();

  std::string runsPath = directory + dataName + ".runs";
  bool isOneRun = numRows <= rowsPerRun;
  DeleteFileRetry(runsPath);
  {
    CachingBuffer runs(isOneRun ? newDataPath : runsPath, false);
    for (rownum_t first = 0; first < numRows; first += rowsPerRun) {
      sorter.WriteSorted(rows + first * rowSize, static_cast<uint32_t>(std::min(numRows - first, rowsPerRun)), runs);
      data->ReleaseMemory();
    }
    runs.Flush();
    if (!isOneRun) {
      CachingBuffer target(newDataPath, false);
      sorter.MergeRuns(runs, numRows, rowsPerRun, target);
      target.Flush();
    }
  }
  DeleteFileRetry(runsPath);
  ReplaceRows(newDataPath);
}

// --- Rows that are kept elsewhere. Both functions work on the file itself, whether or not the table was opened for
// writing: a writer may be adding rows meanwhile.

bool LocalFileTable::LeaveOutRows(rownum_t end) const {
  const Descriptor file(open((directory + dataName).c_str(), O_RDWR | O_CLOEXEC));
  DeleteSums();
  return fallocate(file.Get(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, static_cast<off_t>(end * rowSize)) == 0;
}

void LocalFileTable::PutRowsBack(rownum_t first, std::string_view rows) const {
  const std::string path = directory + dataName;
  const Descriptor file(open(path.c_str(), O_RDWR | O_CLOEXEC));
  auto position = static_cast<off_t>(first * rowSize);
  while (!rows.empty()) {
    const ssize_t written = pwrite(file.Get(), rows.data(), rows.size(), position);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) throw WriteError("$lang_messages.ERROR_WRITING_MAPPED_FILE", {path, SystemErrorText(errno)});
    rows.remove_prefix(written);
    position += written;
  }
}

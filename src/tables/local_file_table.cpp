#include "tables/local_file_table.h"

#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>

#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/node_access.h"
#include "foundation/debug_output.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/file_replacement.h"
#include "foundation/file_trees.h"
#include "foundation/files.h"
#include "foundation/system_facts.h"
#include "storage/database_files.h"
#include "storage/integer_lists.h"
#include "tables/table_cells.h"
#include "tables/table_directory.h"
#include "tables/table_info.h"

// The directory of a table:
//
//   header.cfg          the description of the columns, a node "header"
//   data.tbl            the rows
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

constexpr size_t mostUnsavedBytes = 512 << 10;  // the buffer writes rows by itself when it has twice as many

sstring ColumnFileName(RunContext& ctx, const sstring& name) {
  CheckTableFileName(ctx, name);
  return name;
}

ConfigNode* ReadHeader(RunContext& ctx, const sstring& directory) {
  ScopedNode header(ctx, NewNode(ctx, nullptr, "header"));
  sstring path = directory + "/header.cfg";
  ReadConfigFromString(ctx, header.get(), ReadWholeFile(ctx, path), path);
  return header.Release();
}

}  // namespace

std::unique_ptr<LocalFileTable> NewLocalFileTable(RunContext& ctx, DatabaseFiles& database, ConfigNode* header,
                                                  std::string_view name) {
  ConfigNode* ownHeader = header->Clone(ctx);
  ownHeader->SetName(ctx, "header");
  for (ConfigNode* column : ownHeader->Subnodes(ctx)) {
    RemoveSubnode(ctx, column, "table_name");
    RemoveSubnode(ctx, column, "table_alias");
  }
  std::unique_ptr<LocalFileTable> table(new LocalFileTable(ctx, database, name, ownHeader, false));
  sstring newDirectory = HiddenSiblingPath(table->directory);
  CreateParentDirectories(ctx, newDirectory + "/");
  WriteTemporaryFile(ctx, ToConfigText(ctx, ownHeader), newDirectory + "/header.cfg");
  ScopedFile(ctx, newDirectory + "/data.tbl", "wb").Close();
  ReplaceTableDirectory(ctx, table->directory, newDirectory);
  table->OpenData(ctx);
  return table;
}

std::unique_ptr<LocalFileTable> OpenLocalFileTable(RunContext& ctx, DatabaseFiles& database, std::string_view name,
                                                   bool readOnly) {
  sstring directory = GetTableDirectory(ctx, database, name);
  while (Table::TableExists(ctx, database, name)) {
    auto watch = std::make_unique<FileWatch>(ctx, directory);
    std::unique_ptr<LocalFileTable> table(
        new LocalFileTable(ctx, database, name, ReadHeader(ctx, directory), readOnly));
    table->OpenData(ctx);
    if (readOnly) table->numRows = std::min(table->numRows, database.GetRowLimit(name));
    // The rows of a new table do not fit the header of the old one.
    if (!watch->IsReplaced()) {
      table->directoryWatch = std::move(watch);
      return table;
    }
    table->isClosed = true;
  }
  RaiseMessage(ctx, "$lang_messages.ERROR_TABLE_DOES_NOT_EXIST", {name});
}

LocalFileTable::LocalFileTable(RunContext& ctx, DatabaseFiles& database, std::string_view name, ConfigNode* header,
                               bool readOnly)
    : Table(ctx, database, name, header),
      ctx(ctx),
      readOnly(readOnly),
      directory(GetTableDirectory(ctx, database, name)) {
  dataPath = directory + "/data.tbl";
  columnFiles.resize(GetNumColumns());
  for (colnum_t col = 0; col < GetNumColumns(); col++) {
    TableColumn& column = GetColumn(col);
    column.offset = static_cast<uint32_t>(rowSize);
    rowSize += column.type == tct_float ? sizeof(double) : column.integerBytes;
    hasSets |= column.type == tct_set;
  }
}

void LocalFileTable::OpenData(RunContext& ctx) {
  do {
    dataWatch.emplace(ctx, dataPath);
    data.emplace(ctx, dataPath, readOnly);
  } while (dataWatch->IsReplaced());
  numRows = rowSize == 0 ? 0 : data->GetFileSize() / rowSize;
  savedRows = indexedRows = numRows;
}

LocalFileTable::~LocalFileTable() {
  try {
    Close(ctx);
  } catch (...) {  // errors have been reported
  }
}

void LocalFileTable::Close(RunContext& ctx) {
  if (std::exchange(isClosed, true)) return;
  // Of a table that was dropped meanwhile nothing must reach the one that has its name now.
  if (!dropOnClose && !readOnly && data && !dataWatch->IsReplaced()) {
    for (ColumnFiles& files : columnFiles) {
      if (files.itemNums) files.itemNums->Save(ctx);
    }
    Flush(ctx);
    SaveNextNumbers(ctx);
    NoteAscendingColumns(ctx);
  }
  columnFiles.clear();
  data.reset();
  cellChanges.reset();
  if (dropOnClose) DeleteDirectoryTree(ctx, directory);
}

// Sets first: a row must not refer to one that is lost when the process is killed now.
void LocalFileTable::Flush(RunContext& ctx) {
  for (ColumnFiles& files : columnFiles) {
    if (files.listsAreWritable && !dropOnClose) files.lists->Save(ctx);
  }
  data->Flush(ctx);
  savedRows = numRows;
}

const char* LocalFileTable::GetRow(RunContext& ctx, rownum_t row) {
  if (row >= numRows)
    RaiseText(ctx, "Internal: attempt to read row " + std::to_string(row) + " of table " + name + ", which has only " +
                       std::to_string(numRows) + " rows");
  return data->GetBytes(ctx, row * rowSize, rowSize);
}

const char* LocalFileTable::GetRows(RunContext& ctx) {
  if (numRows == 0) return "";
  if (hasSets && savedRows != numRows) Flush(ctx);  // to have them in one piece, the buffer writes all rows
  return data->GetBytes(ctx, 0, numRows * rowSize);
}

char* LocalFileTable::GetRowForWriting(RunContext& ctx, rownum_t row) {
  if (row >= numRows) return AddRowsAt(ctx, row, 1);
  if (row < indexedRows && !cellChanges) ForgetIndices(ctx);
  return data->GetBytesForWriting(ctx, row * rowSize, rowSize);
}

char* LocalFileTable::AddRows(RunContext& ctx, rownum_t count) {
  return AddRowsAt(ctx, numRows, count);
}

// Rows that are left out on the way there are 0, too.
char* LocalFileTable::AddRowsAt(RunContext& ctx, rownum_t first, rownum_t count) {
  constexpr uint64_t largestFile = uint64_t{1} << 60;
  if (rowSize == 0 || first + count > largestFile / rowSize) RaiseInternalError(ctx);
  if (data->GetFileSize() > numRows * rowSize && !readOnly) {
    // Part of a row that a writer left when it was killed.
    data.reset();
    if (truncate(dataPath.c_str(), static_cast<off_t>(numRows * rowSize)) != 0)
      RaiseMessage(ctx, "$lang_messages.ERROR_WRITING_MAPPED_FILE", {dataPath, SystemErrorText(errno)});
    data.emplace(ctx, dataPath, readOnly);
  }
  if (hasSets && (numRows - savedRows) * rowSize > mostUnsavedBytes) Flush(ctx);
  char* rows = data->GetBytesForWriting(ctx, first * rowSize, count * rowSize);
  numRows = first + count;
  return rows;
}

int64_t LocalFileTable::GetIntCell(RunContext& ctx, rownum_t row, colnum_t col) {
  int64_t value = ReadIntCell(GetRow(ctx, row), GetColumn(col));
  if (GetColumnType(col) != tct_set || value == 0) return value;
  return static_cast<int64_t>(GetSetColumnIntegerLists(ctx, col).CountValues(ctx, static_cast<uint32_t>(value)));
}

uint32_t LocalFileTable::GetSetCellListNum(RunContext& ctx, rownum_t row, colnum_t col) {
  return static_cast<uint32_t>(ReadIntCell(GetRow(ctx, row), GetColumn(col)));
}

double LocalFileTable::GetFloatCell(RunContext& ctx, rownum_t row, colnum_t col) {
  return ReadCell<double>(GetRow(ctx, row), GetColumn(col));
}

template <class Cell, class Value>
static void ReadCells(const char* cells, size_t rowSize, std::span<const rownum_t> rows, const TableColumn& column,
                      Value* values) {
  for (rownum_t row : rows) *values++ = ReadCell<Cell>(cells + row * rowSize, column);
}

void LocalFileTable::GetIntCells(RunContext& ctx, std::span<const rownum_t> rows, colnum_t col, int64_t* values) {
  const TableColumn& column = GetColumn(col);
  if (column.type == tct_set) return Table::GetIntCells(ctx, rows, col, values);
  const char* cells = GetRows(ctx);
  switch (column.integerBytes) {
    case 1:
      return ReadCells<int8_t>(cells, rowSize, rows, column, values);
    case 2:
      return ReadCells<int16_t>(cells, rowSize, rows, column, values);
    case 8:
      return ReadCells<int64_t>(cells, rowSize, rows, column, values);
    default:
      return ReadCells<int32_t>(cells, rowSize, rows, column, values);
  }
}

void LocalFileTable::GetFloatCells(RunContext& ctx, std::span<const rownum_t> rows, colnum_t col, double* values) {
  ReadCells<double>(GetRows(ctx), rowSize, rows, GetColumn(col), values);
}

void LocalFileTable::SetIntCell(RunContext& ctx, rownum_t row, colnum_t col, int64_t value) {
  const TableColumn& column = GetColumn(col);
  if (value == nullInt && column.autoIncrement) value = GetNextNumber(ctx, col);
  WriteIntCell(GetRowForWriting(ctx, row), column, value);
}

void LocalFileTable::SetFloatCell(RunContext& ctx, rownum_t row, colnum_t col, double value) {
  WriteCell(GetRowForWriting(ctx, row), GetColumn(col), value);
}

// Where the items and sets of the columns are. They are opened late: by then another table may have the name of the one
// that a reader has open, whose own files have been moved away and stay for a while.
sstring LocalFileTable::GetColumnFilesDirectory(RunContext& ctx) {
  if (!readOnly) return directory;
  sstring own = directoryWatch->GetLastingPath();
  if (!FileExists(ctx, own + "/header.cfg")) RaiseMessage(ctx, "$lang_messages.ERROR_TABLE_DOES_NOT_EXIST", {name});
  return own;
}

ItemNums& LocalFileTable::GetColumnItemNums(RunContext& ctx, colnum_t col) {
  std::unique_ptr<ItemNums>& items = columnFiles[col].itemNums;
  if (items) return *items;
  if (GetColumnType(col) != tct_custom_itemnum) RaiseInternalError(ctx);
  auto nameOf = [&](colnum_t n) {
    return sstring(OptionText(ctx, GetHeader()->GetSubnodeByNumber(ctx, n), "field_name", "_none"));
  };
  sstring name = nameOf(col);
  for (colnum_t other = 0; other < col; other++) {
    if (GetColumnType(other) != tct_custom_itemnum || !(nameOf(other) == nameOf(col))) continue;
    name += std::to_string(col);
    break;
  }
  int field = GetColumn(col).dbfieldnum;
  ItemRules rules = field == -1 ? ItemRules() : database.GetField(field).rules;
  rules.caseSensitive = true;  // only the database knows which of its texts are the same
  rules.longestItem = 0;
  items = std::make_unique<ItemNums>(ctx, GetColumnFilesDirectory(ctx) + "/itemnums/" + ColumnFileName(ctx, name),
                                     rules, readOnly);
  return *items;
}

sstring LocalFileTable::GetListsDirectory(RunContext& ctx, colnum_t col) {
  const sstring& columnName = GetColumn(col).name;
  sstring fileName = ::ReplaceAll(columnName, ":", "_");
  for (colnum_t other = 0; other < col; other++) {
    if (GetColumnType(other) == tct_set && GetColumn(other).name == columnName) fileName += std::to_string(col);
  }
  return GetColumnFilesDirectory(ctx) + "/sets/" + ColumnFileName(ctx, fileName);
}

IntegerLists& LocalFileTable::GetSetColumnIntegerLists(RunContext& ctx, colnum_t col) {
  ColumnFiles& files = columnFiles[col];
  if (files.lists) return *files.lists;
  if (GetColumnType(col) != tct_set)
    RaiseText(
        ctx, "Internal: Attempt to get IntegerLists for non-set column '" + std::to_string(col) + "' of table " + name);
  sstring path = GetListsDirectory(ctx, col);
  files.lists = std::make_unique<IntegerLists>(ctx, FileExists(ctx, path + "/header.dat") ? path : "", true);
  return *files.lists;
}

IntegerLists& LocalFileTable::GetListsForWriting(RunContext& ctx, colnum_t col) {
  ColumnFiles& files = columnFiles[col];
  if (!files.listsAreWritable) {
    files.lists.reset();  // it keeps writers away
    files.lists = std::make_unique<IntegerLists>(ctx, GetListsDirectory(ctx, col), false);
    files.listsAreWritable = true;
  }
  return *files.lists;
}

// The list of a set cell, which gets one if it has none.
uint32_t LocalFileTable::GetListForWriting(RunContext& ctx, rownum_t row, colnum_t col) {
  char* cells = GetRowForWriting(ctx, row);
  uint32_t listnum = static_cast<uint32_t>(ReadIntCell(cells, GetColumn(col)));
  if (listnum != 0 && listnum != nullInt) return listnum;
  GetListsForWriting(ctx, col);
  listnum = GetFreeListNum(ctx, columnFiles[col]);
  WriteIntCell(cells, GetColumn(col), listnum);
  return listnum;
}

// Lists are taken many at a time, and the files know it before a row refers to one: they will not hand it out again,
// even if this process is killed. Those that nobody needs in the end stay empty, so they must not outnumber the others.
uint32_t LocalFileTable::GetFreeListNum(RunContext& ctx, ColumnFiles& files) {
  if (files.nextListNum == files.listNumsEnd) {
    files.nextListNum = files.lists->AllocateListNum(ctx);
    for (uint32_t i = 1; i < files.listNumsAtOnce; i++) files.lists->AllocateListNum(ctx);
    files.listNumsEnd = files.nextListNum + files.listNumsAtOnce;
    files.listNumsAtOnce *= 2;
    if (files.nextListNum == 0) files.nextListNum = 1;  // 0 stands for no list
    if (!dropOnClose) files.lists->Save(ctx);
  }
  return files.nextListNum++;
}

uint32_t LocalFileTable::AddSet(RunContext& ctx, colnum_t col, std::span<const int32_t> values) {
  return values.empty() ? 0 : GetListsForWriting(ctx, col).AddList(ctx, values);
}

void LocalFileTable::AddSetValue(RunContext& ctx, rownum_t row, colnum_t col, int32_t value) {
  if (GetColumnType(col) != tct_set)
    RaiseText(ctx, "Internal: Attempt to add set value to column " + std::to_string(col) + " of table " + name +
                       ", but that column is not a SET column");
  uint32_t listnum = GetListForWriting(ctx, row, col);
  GetListsForWriting(ctx, col).Append(ctx, listnum, value);
}

void LocalFileTable::MergeSetCell(RunContext& ctx, rownum_t row, colnum_t col, Table& other, rownum_t otherRow,
                                  colnum_t otherCol) {
  if (GetColumnType(col) != tct_set)
    RaiseText(ctx, "Internal: Attempt to do set merge to non-set column " + std::to_string(col) + " of table " + name);
  if (other.GetColumnType(otherCol) != tct_set)
    RaiseText(ctx, "Internal: Attempt to do set merge from non-set column " + std::to_string(otherCol) + " of table " +
                       other.GetName());
  uint32_t otherListnum = other.GetSetCellListNum(ctx, otherRow, otherCol);
  if (otherListnum == 0 || otherListnum == nullInt) return;
  uint32_t listnum = GetListForWriting(ctx, row, col);
  GetListsForWriting(ctx, col).MergeListFrom(ctx, listnum, other.GetSetColumnIntegerLists(ctx, otherCol), otherListnum);
}

int64_t LocalFileTable::GetNextNumber(RunContext& ctx, colnum_t col) {
  int64_t& next = columnFiles[col].nextNumber;
  if (next == 0) next = FindNextNumber(ctx, col);
  uint32_t bytes = GetColumn(col).integerBytes;
  if (next == nullInt && bytes == 8) next++;
  if (next >= (int64_t{1} << (8 * bytes - 1)) - 1)
    RaiseMessage(ctx, "$lang_messages.ERROR_AUTO_INCREMENT_FULL", {GetColumnName(col), name});
  return next++;
}

// Continues behind what was noted, and behind what a writer used that was killed before it could note it.
int64_t LocalFileTable::FindNextNumber(RunContext& ctx, colnum_t col) {
  TableInfo info(ctx, directory, TableInfo::Look);
  int64_t next = 1;
  if (ConfigNode* counters = info->FindSubnode(ctx, "autoincrement_counters")) {
    ConfigNode* counter = counters->FindSubnode(ctx, GetHeader()->GetSubnodeByNumber(ctx, col)->GetName());
    if (!counter) counter = counters->FindSubnode(ctx, GetColumnName(col));
    if (counter) next = std::max<int64_t>(next, counter->GetUint64Value(ctx));
  }
  ConfigNode* counted = info->FindSubnode(ctx, "rows_counted");
  for (rownum_t row = counted ? counted->GetUint64Value(ctx) : 0; row < numRows; row++) {
    int64_t value = ReadIntCell(GetRow(ctx, row), GetColumn(col));
    if (value != nullInt) next = std::max(next, value + 1);
  }
  return next;
}

void LocalFileTable::SaveNextNumbers(RunContext& ctx) {
  if (std::ranges::none_of(columnFiles, [](const ColumnFiles& files) { return files.nextNumber != 0; })) return;
  std::vector<int64_t> numbers(GetNumColumns());
  for (colnum_t col = 0; col < GetNumColumns(); col++) {
    if (!GetColumn(col).autoIncrement) continue;
    int64_t next = columnFiles[col].nextNumber;
    numbers[col] = next != 0 ? next : FindNextNumber(ctx, col);
  }
  TableInfo info(ctx, directory, TableInfo::Change);
  ConfigNode* counters = info.GetOrAdd(ctx, "autoincrement_counters");
  for (colnum_t col = 0; col < GetNumColumns(); col++) {
    const char* nodeName = GetHeader()->GetSubnodeByNumber(ctx, col)->GetName();
    if (numbers[col] != 0) info.GetOrAdd(ctx, nodeName, counters)->SetIntValue(ctx, numbers[col]);
  }
  info.GetOrAdd(ctx, "rows_counted")->SetIntValue(ctx, static_cast<int64_t>(numRows));
  info.Write(ctx);
}

void LocalFileTable::Verify(RunContext& ctx) {
  DebugLine(ctx, 'Q', "Verifying table ", name);
  if (GetNumColumns() == 0) RaiseText(ctx, "Table " + name + " failed verification");
}

#include "engine/tables/table_indices.h"

#include <algorithm>

#include "base/debug_output.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "engine/items/database_files.h"
#include "engine/tables/column_copies.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/row_rate.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/table_directory.h"
#include "engine/tables/table_info.h"

// An index has a directory, indices/<name>/, and an entry in info.cfg.
//
// From Add: IntegerLists, in which list v holds row number + 1 of each row whose cell is v. There are no lists for
// nulls and negative values, nor for large ones in columns of plain integers: their lists would lie far apart.
//
// From AddUnique: a table with one column "row_number" (int). Row v holds row number + 1 of the row whose cell is
// v, or 0.
//
// Who builds or reads an index holds the lock index.lock. An index belongs to the rows of one data.tbl: when another
// one takes its place, all indices begin anew.
//
// They also do when a writer changes cells that others may have indexed. He holds the lock changes.lock until he closes
// the table or uses an index himself; the others read all rows meanwhile.

namespace {

constexpr int64_t firstUnindexedInteger = 1 << 20;
constexpr rownum_t largestIndexedTable = IntegerLists::endOfList - 1;

constexpr rownum_t fewRows = 10'000;  // reading them is faster than opening an index

std::string GetChangesLockPath(const std::string& tableDirectory) {
  return tableDirectory + "/changes.lock";
}

bool IsIndexed(const TableColumn& column, int64_t value) {
  return value >= 0 && value < (column.type == tct_int ? firstUnindexedInteger : nullInt32);
}

}  // namespace

// An index that nobody else uses meanwhile, nor can the table be dropped. If it has been dropped already, the lock is
// that of the old directory, and the rows are found to be replaced.
struct TableIndices::LockedIndex {
  LockedIndex(TableIndices& indices, const std::string& name)
      : name(name),
        directory(indices.table.GetDirectory() + "/indices/" + name),
        lock(FileLock::LockLater, GetIndexLockPath(indices.table.GetLastingDirectory())),
        noCellChanges(FileLock::LockLater, GetChangesLockPath(indices.table.GetDirectory())) {
    CheckTableFileName(name);
    indices.cellChanges.reset();
    lock.Acquire();
    isForTheseRows = !indices.table.AreRowsReplaced() && noCellChanges.TryAcquire();
    TableInfo info(indices.table.GetDirectory(), TableInfo::Look);
    if (const TableInfo::Index* noted = info.FindIndex(name)) rowsIndexed = noted->rowsIndexed;
  }

  std::string name;
  std::string directory;
  FileLock lock, noCellChanges;
  bool isForTheseRows;  // not when others have taken their place, or a writer changes their cells
  rownum_t rowsIndexed = 0;
};

TableIndices::TableIndices(LocalFileTable& table) : table(table) {}
TableIndices::~TableIndices() = default;

colnum_t TableIndices::GetIntegerColumn(std::string_view columnName) {
  colnum_t col = table.GetColumnNumber(columnName);
  if (col == noColumn || !table.GetColumn(col).IsInteger())
    throw Error("$lang_messages.ERROR_CANNOT_INDEX_COLUMN", {columnName, table.GetName()});
  return col;
}

std::string TableIndices::Find(colnum_t col, bool isUnique) {
  const TableInfo info(table.GetDirectory(), TableInfo::Look);
  for (const TableInfo::Index& index : info.indices) {
    if (index.isUnique == isUnique && table.GetColumnNumber(index.column) == col) return index.name;
  }
  return "";
}

void TableIndices::Register(const std::string& name, std::string_view columnName, bool isUnique) {
  GetIntegerColumn(columnName);
  CheckTableFileName(name);
  TableInfo info(table.GetDirectory(), TableInfo::Change);
  TableInfo::Index* known = info.FindIndex(name);
  TableInfo::Index& index = known ? *known : info.indices.emplace_back();
  index = {.name = name, .column = std::string(columnName), .isUnique = isUnique};
  info.Write();
}

void TableIndices::Drop(const std::string& name) {
  LockedIndex index(*this, name);
  TableInfo info(table.GetDirectory(), TableInfo::Change);
  const bool isNoted = std::erase_if(info.indices, [&](const auto& noted) { return noted.name == name; }) > 0;
  if (!isNoted && !FileExists(index.directory))
    throw PlainError("Attempt to drop index " + name + " on table " + table.GetName() + ", but it does not exist [" +
                     index.directory + "]");
  info.Write();
  DeleteDirectoryTree(index.directory);
}

void TableIndices::AddUnique(const std::string& name, std::string_view columnName) {
  MakeUnique(GetIntegerColumn(columnName));
  Register(name, columnName, true);
}

void TableIndices::RequireUniqueValues() {
  const TableInfo info(table.GetDirectory(), TableInfo::Look);
  for (const TableInfo::Index& index : info.indices) {
    if (index.isUnique) MakeUnique(GetIntegerColumn(index.column));
  }
}

void TableIndices::AddThoseOf(const LocalFileTable& other) {
  for (const TableInfo::Index& index : TableInfo(other.GetDirectory(), TableInfo::Look).indices)
    Register(index.name, index.column, index.isUnique);
}

void TableIndices::Update(std::string_view columnName) {
  colnum_t col = GetIntegerColumn(columnName);
  std::string name = Find(col, false);
  if (name.empty()) return;
  LockedIndex index(*this, name);
  IndexNewRows(index, col);
}

void TableIndices::CopyNewCells(rownum_t manyNewRows) {
  const rownum_t numRows = table.GetNumRows();
  std::vector<colnum_t> columns;
  rownum_t firstNew = numRows;
  for (const TableInfo::Index& index : TableInfo(table.GetDirectory(), TableInfo::Look).indices) {
    if (index.isUnique || index.rowsIndexed + manyNewRows > numRows) continue;
    const colnum_t col = table.GetColumnNumber(index.column);
    if (col == noColumn || !table.GetColumn(col).HoldsItems()) continue;
    columns.push_back(col);
    firstNew = std::min(firstNew, index.rowsIndexed);
  }
  if (columns.size() < 2) return;
  try {
    copies = std::make_unique<ColumnCopies>(table, columns, firstNew);
  } catch (const WriteError&) {
    copies.reset();  // the disk may have room for the indices all the same
  }
}

void TableIndices::Forget() {
  cellChanges.emplace(GetChangesLockPath(table.GetDirectory()), FileLock::Shared);
  TableInfo info(table.GetDirectory(), TableInfo::Change);
  if (info.CutRows(0)) info.Write();
}

// Does nothing when another version has replaced the rows.
void TableIndices::NoteIndexedRows(LockedIndex& index, rownum_t rows) {
  index.rowsIndexed = rows;
  TableInfo info(table.GetDirectory(), TableInfo::Change);
  TableInfo::Index* noted = info.FindIndex(index.name);
  if (table.AreRowsReplaced() || !noted) return;
  noted->rowsIndexed = rows;
  info.Write();
  indexedRows = std::max(indexedRows, rows);
}

// Whether the disk has left the lists as they were, as far as opening them tells.
static bool CanBeRead(const std::string& lists) {
  try {
    const IntegerLists attempt(lists, true);
    return true;
  } catch (const Error&) {
    return false;
  }
}

// False when the index is not for these rows.
bool TableIndices::IndexNewRows(LockedIndex& index, colnum_t col) {
  const rownum_t numRows = table.GetNumRows();
  if (!index.isForTheseRows || numRows > largestIndexedTable) return false;
  if (index.rowsIndexed > 0 && !CanBeRead(index.directory)) NoteIndexedRows(index, 0);
  if (index.rowsIndexed >= numRows) return true;
  try {
    AppendRows(index, col);
  } catch (const DamagedFile&) {
    NoteIndexedRows(index, 0);
    AppendRows(index, col);
  } catch (const WriteError&) {
    if (!copies) throw;
    copies.reset();  // without them the disk may have room
    AppendRows(index, col);
  }
  NoteIndexedRows(index, numRows);
  return true;
}

void TableIndices::AppendRows(const LockedIndex& index, colnum_t col) {
  DebugLine(Debug::Queries, "Updating non-unique index '", index.name, "' on ", table.GetColumnName(col),
            ", starting from row ", index.rowsIndexed);
  if (index.rowsIndexed == 0) DeleteDirectoryTree(index.directory);
  IntegerLists lists(index.directory, false, table.GetDatabase().GetSettings().listLimits);
  TableColumn column = table.GetColumn(col);
  const rownum_t numRows = table.GetNumRows();
  const bool isCopied = copies && copies->Has(col, {index.rowsIndexed, numRows});
  if (isCopied) column.offset = 0;
  const size_t cellDistance = isCopied ? column.integerBytes : table.GetRowSize();
  RowRate rate("ADD INDEX " + index.name, index.rowsIndexed, numRows, table.GetDatabase().GetSettings().lastRowOfIndex,
               "exit_index_after_rows");
  std::vector<char> buffer;
  for (rownum_t n = index.rowsIndexed; n < numRows;) {
    const rownum_t end = std::min(n + ColumnCopies::rowsInBlock, numRows);
    const char* cell = isCopied ? copies->ReadBlock(col, n, end - n, buffer) : table.RequireRows(n, end - n, buffer);
    for (; n < end; n++, cell += cellDistance) {
      rate.Reach(n);
      const int64_t value = ReadIntCell(cell, column);
      if (IsIndexed(column, value)) lists.Append(static_cast<uint32_t>(value), static_cast<int32_t>(n + 1));
    }
  }
  lists.Save();
}

std::optional<IntegerLists::Statistics> TableIndices::GetStatistics(std::string_view columnName) {
  const colnum_t col = GetIntegerColumn(columnName);
  const std::string name = Find(col, false);
  if (name.empty() || table.GetNumRows() == 0) return {};
  LockedIndex index(*this, name);
  if (!IndexNewRows(index, col)) return {};
  return IntegerLists(index.directory, true).GetListsStatistics();
}

// The rows of these lists, in their order. Nothing when they are more than `most`.
static std::optional<std::vector<rownum_t>> ReadLists(IntegerLists& lists, const std::vector<int64_t>& values,
                                                      rownum_t numRows, rownum_t most) {
  uint64_t count = 0;
  for (int64_t value : values) {
    count += lists.CountValues(static_cast<uint32_t>(value));
    if (count > most) return {};
  }
  std::vector<rownum_t> rows;
  for (int64_t value : values) {
    IntegerLists::Cursor cursor;
    int32_t entry = lists.GetFirst(static_cast<uint32_t>(value), cursor);
    for (; entry != IntegerLists::endOfList; entry = lists.GetNext(cursor)) {
      // The index may know rows that were added after this table was opened.
      if (static_cast<rownum_t>(entry) <= numRows) rows.push_back(entry - 1);
    }
  }
  std::ranges::sort(rows);
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  return rows;
}

std::optional<std::vector<rownum_t>> TableIndices::FindRows(colnum_t col, const std::vector<int64_t>& values,
                                                            rownum_t oneOfRows) {
  const rownum_t numRows = table.GetNumRows();
  if (numRows < fewRows) return {};
  if (!std::ranges::all_of(values, [&](int64_t value) { return IsIndexed(table.GetColumn(col), value); })) return {};
  std::string name = Find(col, false);
  if (name.empty()) return {};

  LockedIndex index(*this, name);
  if (!IndexNewRows(index, col)) return {};
  const auto hasValue = [&](rownum_t row) {
    return row < numRows && std::ranges::find(values, table.GetIntCell(row, col)) != values.end();
  };
  try {
    IntegerLists lists(index.directory, true);
    const std::optional<std::vector<rownum_t>> rows = ReadLists(lists, values, numRows, numRows / oneOfRows);
    // One row is enough to notice zeros, or the index of another column.
    if (!rows || rows->empty() || hasValue(rows->back())) return rows;
  } catch (const Error&) {
  }
  NoteIndexedRows(index, 0);  // the disk has changed the lists: they are made anew at the next use
  return {};
}

std::unique_ptr<UniqueIndex> TableIndices::GetUnique(colnum_t col) {
  std::string name = table.GetNumRows() < fewRows ? "" : Find(col, true);
  return name.empty() ? MakeUnique(col) : GetStoredUnique(name, col);
}

std::unique_ptr<UniqueIndex> TableIndices::MakeUnique(colnum_t col) {
  return std::make_unique<UniqueIndex>(table, col);
}

std::unique_ptr<UniqueIndex> TableIndices::GetStoredUnique(const std::string& name, colnum_t col) {
  LockedIndex index(*this, name);
  std::string path = index.directory + "/data.tbl";
  if (!index.isForTheseRows) return MakeUnique(col);
  if (index.rowsIndexed >= table.GetNumRows() && FileExists(path)) {
    auto file = std::make_unique<MappedFile>(path, MappedFile::ReadOnly);
    return std::make_unique<UniqueIndex>(std::move(file), table.GetNumRows());
  }

  std::unique_ptr<UniqueIndex> made = MakeUnique(col);
  std::span<const int32_t> rowOfValue = made->GetRowOfValue();
  CreateParentDirectories(path);
  WriteTemporaryFile(WriteTableSchema({{.name = "row_number", .field = "row_number"}}),
                     index.directory + "/header.cfg");
  WriteTemporaryFile({reinterpret_cast<const char*>(rowOfValue.data()), rowOfValue.size_bytes()}, path);
  // Values that lie too far apart are not kept: each user makes the index anew.
  if (!rowOfValue.empty()) NoteIndexedRows(index, table.GetNumRows());
  return made;
}

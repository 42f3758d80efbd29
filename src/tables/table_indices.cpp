#include <algorithm>

#include "config/node_access.h"
#include "foundation/debug_output.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/file_trees.h"
#include "foundation/files.h"
#include "storage/integer_lists.h"
#include "tables/local_file_table.h"
#include "tables/row_rate.h"
#include "tables/table_cells.h"
#include "tables/table_directory.h"
#include "tables/table_info.h"
#include "tables/unique_index.h"

// An index has a directory, indices/<name>/, and an entry in info.cfg.
//
// From AddIndex: IntegerLists, in which list v holds row number + 1 of each row whose cell is v. There are no lists for
// nulls and negative values, nor for large ones in columns of plain integers: their lists would lie far apart.
//
// From AddUniqueIndex: a table with one column "row_number" (int). Row v holds row number + 1 of the row whose cell is
// v, or 0.
//
// Who builds or reads an index holds the lock index.lock. An index belongs to the rows of one data.tbl: when another
// one takes its place, all indices begin anew.
//
// They also do when a writer changes cells that others may have indexed. He holds the lock changes.lock until he closes
// the table or uses an index himself; the others read all rows meanwhile.

namespace {

constexpr const char* uniqueIndexHeader =
    "header = {\n"
    "  row_number = {\n"
    "    field_name = \"row_number\"\n"
    "    table_field_type = \"int\"\n"
    "    table_field_integer_bytes = \"4\"\n"
    "    table_field_integer_is_big_endian = \"false\"\n"
    "  } # row_number\n"
    "} # header\n";

constexpr int64_t firstUnindexedInteger = 1 << 20;
constexpr rownum_t largestIndexedTable = IntegerLists::endOfList - 1;

constexpr rownum_t fewRows = 10'000;  // reading them is faster than opening an index

sstring GetChangesLockPath(const sstring& tableDirectory) {
  return tableDirectory + "/changes.lock";
}

bool IsIndexed(const TableColumn& column, int64_t value) {
  return value >= 0 && value < (column.type == tct_int ? firstUnindexedInteger : nullInt);
}

}  // namespace

// An index that nobody else uses meanwhile, nor can the table be dropped. If it has been dropped already, the lock is
// that of the old directory, and the rows are found to be replaced.
struct LocalFileTable::LockedIndex {
  LockedIndex(RunContext& ctx, LocalFileTable& table, const sstring& name)
      : name(name),
        directory(table.directory + "/indices/" + name),
        lock(GetIndexLockPath(table.directoryWatch ? table.directoryWatch->GetLastingPath() : table.directory)),
        noCellChanges(GetChangesLockPath(table.directory)) {
    CheckTableFileName(ctx, name);
    table.cellChanges.reset();
    lock.Acquire(ctx);
    isForTheseRows = !table.dataWatch->IsReplaced() && noCellChanges.TryAcquire(ctx);
    TableInfo info(ctx, table.directory, TableInfo::Look);
    ConfigNode* entry = info.GetOrAdd(ctx, name, info.GetOrAdd(ctx, "indices"));
    if (ConfigNode* rows = entry->FindSubnode(ctx, "rows_indexed")) rowsIndexed = rows->GetUint64Value(ctx);
  }

  sstring name;
  sstring directory;
  FileLock lock, noCellChanges;
  bool isForTheseRows;  // not when others have taken their place, or a writer changes their cells
  rownum_t rowsIndexed = 0;
};

colnum_t LocalFileTable::GetIntegerColumn(RunContext& ctx, std::string_view columnName) {
  colnum_t col = GetColumnNumber(ctx, columnName);
  if (col == noColumn || !GetColumn(col).IsInteger())
    RaiseMessage(ctx, "$lang_messages.ERROR_CANNOT_INDEX_COLUMN", {columnName, name});
  return col;
}

// The name of the first index of a type on a column, or "".
sstring LocalFileTable::FindIndex(RunContext& ctx, colnum_t col, std::string_view type) {
  TableInfo info(ctx, directory, TableInfo::Look);
  for (ConfigNode* index : info.GetOrAdd(ctx, "indices")->Subnodes(ctx)) {
    if (OptionText(ctx, index, "type", "") == type && GetColumnNumber(ctx, OptionText(ctx, index, "field", "")) == col)
      return index->GetName();
  }
  return "";
}

void LocalFileTable::RegisterIndex(RunContext& ctx, const sstring& indexName, std::string_view columnName,
                                   const char* type) {
  CheckTableFileName(ctx, indexName);
  TableInfo info(ctx, directory, TableInfo::Change);
  ConfigNode* index = info.GetOrAdd(ctx, indexName, info.GetOrAdd(ctx, "indices"));
  index->DeleteAllSubnodes(ctx);
  SetNodeString(ctx, index, "field", columnName);
  SetNodeString(ctx, index, "type", type);
  info.Write(ctx);
}

void LocalFileTable::DropIndex(RunContext& ctx, const sstring& indexName) {
  LockedIndex index(ctx, *this, indexName);
  TableInfo info(ctx, directory, TableInfo::Change);
  ConfigNode* indices = info.GetOrAdd(ctx, "indices");
  ConfigNode* entry = indices->FindSubnode(ctx, indexName);
  if (!entry && !FileExists(ctx, index.directory))
    RaiseText(ctx, "Attempt to drop index " + indexName + " on table " + name + ", but it does not exist [" +
                       index.directory + "]");
  if (entry) indices->DeleteSubnode(ctx, entry);
  info.Write(ctx);
  DeleteDirectoryTree(ctx, index.directory);
}

void LocalFileTable::ForgetIndices(RunContext& ctx) {
  cellChanges.emplace(ctx, GetChangesLockPath(directory), FileLock::Shared);
  TableInfo info(ctx, directory, TableInfo::Change);
  if (info.ForgetRows(ctx)) info.Write(ctx);
}

// Does nothing when another version has replaced the rows.
void LocalFileTable::NoteIndexedRows(RunContext& ctx, LockedIndex& index) {
  TableInfo info(ctx, directory, TableInfo::Change);
  if (dataWatch->IsReplaced()) return;
  ConfigNode* entry = info.GetOrAdd(ctx, index.name, info.GetOrAdd(ctx, "indices"));
  SetNodeInt(ctx, entry, "rows_indexed", static_cast<int64_t>(numRows));
  info.Write(ctx);
  indexedRows = numRows;
}

void LocalFileTable::AddIndex(RunContext& ctx, const sstring& indexName, std::string_view columnName) {
  colnum_t col = GetIntegerColumn(ctx, columnName);
  RegisterIndex(ctx, indexName, columnName, "nonunique");
  LockedIndex index(ctx, *this, indexName);
  CreateParentDirectories(ctx, index.directory + "/");  // a table without rows can have it, too
  IndexNewRows(ctx, index, col);
}

void LocalFileTable::UpdateIndex(RunContext& ctx, std::string_view columnName) {
  colnum_t col = GetIntegerColumn(ctx, columnName);
  sstring indexName = FindIndex(ctx, col, "nonunique");
  if (indexName.empty()) return;
  LockedIndex index(ctx, *this, indexName);
  IndexNewRows(ctx, index, col);
}

// False when the index is not for these rows.
bool LocalFileTable::IndexNewRows(RunContext& ctx, LockedIndex& index, colnum_t col) {
  if (!index.isForTheseRows || numRows > largestIndexedTable) return false;
  if (index.rowsIndexed >= numRows) return true;
  DebugLine(ctx, 'Q', "Updating non-unique index '", index.name, "' on ", GetColumnName(col), ", starting from row ",
            index.rowsIndexed);
  Flush(ctx);  // rows that are lost when this process is killed must not be in the index
  if (index.rowsIndexed == 0) DeleteDirectoryTree(ctx, index.directory);
  IntegerLists lists(ctx, index.directory);
  const TableColumn& column = GetColumn(col);
  const char* rows = GetRows(ctx);
  RowRate rate(ctx, "ADD INDEX " + std::string(index.name.c_str()), index.rowsIndexed, numRows,
               "exit_index_after_rows");
  for (rownum_t row = index.rowsIndexed; row < numRows; row++) {
    rate.Reach(row);
    int64_t value = ReadIntCell(rows + row * rowSize, column);
    if (IsIndexed(column, value)) lists.Append(ctx, static_cast<uint32_t>(value), static_cast<int32_t>(row + 1));
  }
  lists.Save(ctx);
  NoteIndexedRows(ctx, index);
  return true;
}

std::optional<std::vector<rownum_t>> LocalFileTable::FindRows(RunContext& ctx, colnum_t col,
                                                              const std::vector<int64_t>& values) {
  if (numRows < fewRows) return {};
  if (!std::ranges::all_of(values, [&](int64_t value) { return IsIndexed(GetColumn(col), value); })) return {};
  sstring indexName = FindIndex(ctx, col, "nonunique");
  if (indexName.empty()) return {};

  LockedIndex index(ctx, *this, indexName);
  if (!IndexNewRows(ctx, index, col)) return {};
  IntegerLists lists(ctx, index.directory, true);

  uint64_t count = 0;
  for (int64_t value : values) count += lists.CountValues(ctx, static_cast<uint32_t>(value));
  if (count > numRows / 8) return {};
  std::vector<rownum_t> rows;
  for (int64_t value : values) {
    IntegerLists::Cursor cursor;
    int32_t entry = lists.GetFirst(ctx, static_cast<uint32_t>(value), cursor);
    for (; entry != IntegerLists::endOfList; entry = lists.GetNext(ctx, cursor)) {
      // The index may know rows that were added after this table was opened.
      if (static_cast<rownum_t>(entry) <= numRows) rows.push_back(entry - 1);
    }
  }
  std::ranges::sort(rows);
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  return rows;
}

void LocalFileTable::AddUniqueIndex(RunContext& ctx, const sstring& indexName, std::string_view columnName) {
  colnum_t col = GetIntegerColumn(ctx, columnName);
  RegisterIndex(ctx, indexName, columnName, "unique");
  GetStoredUniqueIndex(ctx, indexName, col);
}

std::unique_ptr<UniqueIndex> LocalFileTable::GetUniqueIndex(RunContext& ctx, colnum_t col) {
  sstring indexName = numRows < fewRows ? "" : FindIndex(ctx, col, "unique");
  return indexName.empty() ? MakeUniqueIndex(ctx, col) : GetStoredUniqueIndex(ctx, indexName, col);
}

std::unique_ptr<UniqueIndex> LocalFileTable::MakeUniqueIndex(RunContext& ctx, colnum_t col) {
  return std::make_unique<UniqueIndex>(GetRows(ctx), numRows, rowSize, GetColumn(col));
}

std::unique_ptr<UniqueIndex> LocalFileTable::GetStoredUniqueIndex(RunContext& ctx, const sstring& indexName,
                                                                  colnum_t col) {
  LockedIndex index(ctx, *this, indexName);
  sstring path = index.directory + "/data.tbl";
  if (!index.isForTheseRows) return MakeUniqueIndex(ctx, col);
  if (index.rowsIndexed >= numRows && FileExists(ctx, path))
    return std::make_unique<UniqueIndex>(std::make_unique<MappedFile>(ctx, path, MappedFile::ReadOnly), numRows);

  Flush(ctx);
  std::unique_ptr<UniqueIndex> made = MakeUniqueIndex(ctx, col);
  std::span<const int32_t> rowOfValue = made->GetRowOfValue();
  CreateParentDirectories(ctx, path);
  WriteTemporaryFile(ctx, uniqueIndexHeader, index.directory + "/header.cfg");
  WriteTemporaryFile(ctx, {reinterpret_cast<const char*>(rowOfValue.data()), rowOfValue.size_bytes()}, path);
  // Values that lie too far apart are not kept: each user makes the index anew.
  if (!rowOfValue.empty()) NoteIndexedRows(ctx, index);
  return made;
}

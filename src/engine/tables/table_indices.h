#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/file_lock.h"
#include "engine/items/integer_lists.h"
#include "engine/tables/unique_index.h"

class ColumnCopies;
class LocalFileTable;

// The indices of a file table. Each has a name and belongs to a column. It is made when it is first used, and follows
// the rows: what was added since is indexed at the next use. A table that is open for reading may make indices, too.
class TableIndices {
 public:
  explicit TableIndices(LocalFileTable& table);
  ~TableIndices();

  // For finding the rows that have a value.
  void Add(const std::string& name, std::string_view columnName) { Register(name, columnName, false); }
  // For finding the one row that has a value. Raises when several have the same.
  void AddUnique(const std::string& name, std::string_view columnName);
  // Raises when rows that were added since have values that an index from AddUnique knows.
  void RequireUniqueValues();
  // Those of another table with the same columns and values, whose word is taken for what is unique: earlier versions
  // did not check it.
  void AddThoseOf(const LocalFileTable& other);
  void Drop(const std::string& name);
  // Whether a column has an index from Add.
  bool Has(std::string_view columnName) { return !Find(GetIntegerColumn(columnName), false).empty(); }
  // Makes this index now, so that nobody waits for it later.
  void Update(std::string_view columnName);
  // Before several of these are updated that do not know so many rows. Without it a table that is larger than the
  // memory is read for each.
  void CopyNewCells(rownum_t manyNewRows = 2'000'000);

  // Statistics of the index from Add on a column; nothing when there is none, or no row.
  std::optional<IntegerLists::Statistics> GetStatistics(std::string_view columnName);

  // The rows that have one of the values in a column, in their order. Nothing when the column has no index from Add, or
  // when these are more than one in so many, since reading all rows is faster then.
  std::optional<std::vector<rownum_t>> FindRows(colnum_t col, const std::vector<int64_t>& values,
                                                rownum_t oneOfRows = 8);
  // Without an index from AddUnique it is made for the caller alone.
  std::unique_ptr<UniqueIndex> GetUnique(colnum_t col);

  // The table has these rows now, and indices may know them.
  void SetRows(rownum_t count) { indexedRows = count; }
  void CutRows(rownum_t count) { indexedRows = std::min(indexedRows, count); }
  // Before a cell of a row changes in its place.
  void PrepareChange(rownum_t row) {
    if (row < indexedRows && !cellChanges) Forget();
  }
  void Close() { cellChanges.reset(); }

 private:
  struct LockedIndex;

  colnum_t GetIntegerColumn(std::string_view columnName);
  void Register(const std::string& name, std::string_view columnName, bool isUnique);
  // The name of the first index from Add on a column, or from AddUnique; "" when there is none.
  std::string Find(colnum_t col, bool isUnique);
  void Forget();

  bool IndexNewRows(LockedIndex& index, colnum_t col);
  void AppendRows(const LockedIndex& index, colnum_t col);
  void NoteIndexedRows(LockedIndex& index, rownum_t rows);
  std::unique_ptr<UniqueIndex> MakeUnique(colnum_t col);
  std::unique_ptr<UniqueIndex> GetStoredUnique(const std::string& name, colnum_t col);

  LocalFileTable& table;
  rownum_t indexedRows = 0;              // an index may know what the cells of these rows hold
  std::unique_ptr<ColumnCopies> copies;  // of the cells that no index knew when they were made
  std::optional<FileLock> cellChanges;   // held since such cells changed: nobody uses an index meanwhile
};

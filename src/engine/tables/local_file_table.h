#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "engine/items/caching_buffer.h"
#include "engine/items/file_sums.h"
#include "engine/tables/column_bounds.h"
#include "engine/tables/column_files.h"
#include "engine/tables/file_watch.h"
#include "engine/tables/next_numbers.h"
#include "engine/tables/table.h"
#include "engine/tables/table_indices.h"

// A table in a directory of its own. While one process changes it, others may read it: they see the rows that were
// there when it was last saved. A writer that is killed, or ends with an error, leaves these.
//
// Reading rows that the disk has changed is an error: a DamagedFile, but for the main table.
class LocalFileTable final : public Table {
 public:
  // Without Close it undoes what was added since the last Save. A new table that was never saved is gone.
  ~LocalFileTable() override;
  // From now on the rows count that were added.
  void Save();
  void Close() override;
  // The table ends with this object.
  void SetDropOnClose(bool drop);

  LocalFileTable* FindFileTable(colnum_t) override { return this; }

  int64_t GetIntCell(rownum_t row, colnum_t col) override;
  double GetFloatCell(rownum_t row, colnum_t col) override;
  void GetIntCells(std::span<const rownum_t> rows, colnum_t col, int64_t* values) override;
  void GetFloatCells(std::span<const rownum_t> rows, colnum_t col, double* values) override;
  uint32_t GetSetCellListNum(rownum_t row, colnum_t col) override;
  IntegerLists& GetSetColumnIntegerLists(colnum_t col) override;
  ItemNums& GetColumnItemNums(colnum_t col) override;

  void SetIntCell(rownum_t row, colnum_t col, int64_t value) override;
  void SetFloatCell(rownum_t row, colnum_t col, double value) override;
  void AddSetValue(rownum_t row, colnum_t col, int32_t value) override;
  void MergeSetCell(rownum_t row, colnum_t col, Table& other, rownum_t otherRow, colnum_t otherCol) override;

  // For inner loops, with the functions of table_cells.h. Rows lie one after the other.
  size_t GetRowSize() const { return rowSize; }
  // All rows, of which those from `firstNeeded` on are read. Good until a row is added.
  const char* GetRows(rownum_t firstNeeded = 0);
  // The same for all rows of a large table, which all processors compare with their sums.
  const char* GetManyRows();
  // Some rows, as they are in the file, in a buffer of the caller. For reading a whole table this is faster, and any
  // number of threads may do it while nobody changes the table. Null when the file cannot be read.
  const char* ReadRows(rownum_t first, size_t count, std::vector<char>& buffer) const;
  // The same, but raises when the file cannot be read.
  const char* RequireRows(rownum_t first, size_t count, std::vector<char>& buffer) const;
  // New rows, all 0. Fill them before the next ones are added.
  char* AddRows(rownum_t count);
  // The first rows that are in the file already, where others can read them (see DatabaseFiles::LimitRows).
  rownum_t GetNumRowsInFile() const { return rowsInFile; }
  // Stores a set whole: values that ascend, each once. Write what it returns into the set's cell in a new row.
  uint32_t AddSet(colnum_t col, std::span<const int32_t> values);

  // The first rows, up to `end`, can be kept elsewhere. Here they become a hole in the file, which takes no room on the
  // disk, and read as 0 until they are put back. False where the file system knows no holes; then the rows stay.
  bool LeaveOutRows(rownum_t end) const;
  void PutRowsBack(rownum_t first, std::string_view rows) const;

  // Leaves the first rows and cuts off the others, in place: nobody may be reading these.
  void CutRows(rownum_t count);
  // These put a new version in the place of all rows at once, with what was added.
  void Clear() override;
  void Sort(const std::vector<SortKey>& keys) override { SortInRuns(keys, 4 << 20); }
  // Sorts with no more than so many rows in memory at once.
  void SortInRuns(const std::vector<SortKey>& keys, rownum_t rowsPerRun);
  // A column that counts the rows from 1 is counted anew.
  void KeepRows(const std::function<bool(rownum_t)>& isKept, colnum_t rowCounter = noColumn);

  void Verify() override;
  // The files that the disk has changed.
  std::vector<std::string> FindChangedFiles();
  // Takes the rows as they are.
  void DeleteSums() const;

  TableIndices& GetIndices() { return indices; }
  std::unique_ptr<UniqueIndex> GetUniqueIndex(colnum_t col) override { return indices.GetUnique(col); }
  // All rows with a cell from `least` to `most` are in these ranges, which are small in columns that mostly ascend.
  RowRanges FindRanges(colnum_t col, int64_t least, int64_t most);

  // For the classes that keep files beside the rows.
  bool IsReadOnly() const { return readOnly; }
  bool IsDroppedOnClose() const { return dropOnClose; }
  const std::string& GetDirectory() const { return directory; }
  // The same directory after another table has taken its place, too, as long as this object lives.
  std::string GetLastingDirectory() const { return directoryWatch->GetLastingPath(); }
  // Where the files of the columns are. Raises when the table has been deleted.
  std::string GetFilesDirectory() const;
  // Whether a new version of the rows, or another table, has taken their place.
  bool AreRowsReplaced() const { return dataWatch->IsReplaced(); }

 private:
  friend std::unique_ptr<LocalFileTable> NewLocalFileTable(DatabaseFiles& database, TableSchema schema,
                                                           std::string_view name);
  friend std::unique_ptr<LocalFileTable> OpenLocalFileTable(DatabaseFiles& database, std::string_view name,
                                                            bool readOnly);

  LocalFileTable(DatabaseFiles& database, std::string_view name, TableSchema schema, bool readOnly);
  void OpenRows();
  void Flush();
  void WriteRows();
  void MarkSavedRows();
  void CloseFiles();
  void GiveBackSpace();

  void OpenSums();
  void RequireWhole(rownum_t first, rownum_t count) const {
    if (sums && !sums->IsWhole(first * rowSize, (first + count) * rowSize)) RaiseChangedRows();
  }
  [[noreturn]] void RaiseChangedRows() const;

  const char* GetRow(rownum_t row);
  char* GetRowForWriting(rownum_t row);
  char* AddRowsAt(rownum_t first, rownum_t count);
  uint32_t GetListForWriting(rownum_t row, colnum_t col);
  struct RowsInMemory {
    const char* rows;
    rownum_t first;
  };
  RowsInMemory FindInMemory(std::span<const rownum_t> rows);

  void RequireWritable();
  // Changes what is noted about the rows from this one on.
  void ForgetLastRows(rownum_t first);
  // For a file of rows that ReplaceRows then puts in the place of data.tbl.
  std::string GetNewDataPath();
  void ReplaceRows(const std::string& newDataPath);

  bool readOnly;
  bool dropOnClose = false;
  bool isClosed = false;
  bool isNew = false;     // and was never saved
  std::string directory;  // without a "/" at its end
  std::unique_ptr<FileWatch> directoryWatch;
  size_t rowSize = 0;
  std::vector<ColumnFiles> columnFiles;

  std::optional<FileWatch> dataWatch;
  std::optional<CachingBuffer> data;
  std::optional<FileSums> sums;
  rownum_t rowsInFile = 0;   // the others are still in the buffer
  rownum_t savedRows = 0;    // those that others see
  bool isMarked = false;     // a file tells them how many that are, since there are more in data.tbl
  std::vector<char> window;  // rows that were read together
  rownum_t firstInWindow = 0;

  NextNumbers nextNumbers;
  TableIndices indices;
  std::optional<ColumnBounds> bounds;
};

// Makes a new table of a database; an older one of that name is gone.
std::unique_ptr<LocalFileTable> NewLocalFileTable(DatabaseFiles& database, TableSchema schema, std::string_view name);
// Opens a table that exists.
std::unique_ptr<LocalFileTable> OpenLocalFileTable(DatabaseFiles& database, std::string_view name, bool readOnly);

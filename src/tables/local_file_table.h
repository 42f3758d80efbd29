#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "foundation/file_lock.h"
#include "storage/caching_buffer.h"
#include "tables/file_watch.h"
#include "tables/table.h"

// A table in a directory of its own. While one process changes it, others may read it: they see the rows that were
// complete when they opened it. A writer that is killed leaves a good table, without the last rows.
class LocalFileTable final : public Table {
 public:
  // Closes the table, but cannot tell whether that worked: call Close on the normal road.
  ~LocalFileTable() override;
  void Close(RunContext& ctx) override;
  // The table ends with this object.
  void SetDropOnClose(bool drop) { dropOnClose = drop; }

  bool IsLocal() const override { return true; }

  int64_t GetIntCell(RunContext& ctx, rownum_t row, colnum_t col) override;
  double GetFloatCell(RunContext& ctx, rownum_t row, colnum_t col) override;
  void GetIntCells(RunContext& ctx, std::span<const rownum_t> rows, colnum_t col, int64_t* values) override;
  void GetFloatCells(RunContext& ctx, std::span<const rownum_t> rows, colnum_t col, double* values) override;
  uint32_t GetSetCellListNum(RunContext& ctx, rownum_t row, colnum_t col) override;
  IntegerLists& GetSetColumnIntegerLists(RunContext& ctx, colnum_t col) override;
  ItemNums& GetColumnItemNums(RunContext& ctx, colnum_t col) override;

  void SetIntCell(RunContext& ctx, rownum_t row, colnum_t col, int64_t value) override;
  void SetFloatCell(RunContext& ctx, rownum_t row, colnum_t col, double value) override;
  void AddSetValue(RunContext& ctx, rownum_t row, colnum_t col, int32_t value) override;
  void MergeSetCell(RunContext& ctx, rownum_t row, colnum_t col, Table& other, rownum_t otherRow,
                    colnum_t otherCol) override;

  // For inner loops, with the functions of table_cells.h. All rows lie one after the other; the pointer is good until a
  // row is added.
  const char* GetRows(RunContext& ctx);
  size_t GetRowSize() const { return rowSize; }
  // New rows, all 0, one after the other. Others see them when the next ones are added, so fill them first.
  char* AddRows(RunContext& ctx, rownum_t count);
  // Stores a set whole: values that ascend, each once. Write what it returns into the set's cell in a new row.
  uint32_t AddSet(RunContext& ctx, colnum_t col, std::span<const int32_t> values);

  // Leaves the first rows and cuts off the others, in place: nobody may be reading these.
  void CutRows(RunContext& ctx, rownum_t count);

  // These put a new version in the place of all rows at once.
  void Clear(RunContext& ctx) override;
  void Sort(RunContext& ctx, const std::vector<SortKey>& keys) override;
  void KeepRows(RunContext& ctx, const std::function<bool(rownum_t)>& isKept);

  void Verify(RunContext& ctx) override;

  // Indices have names. They follow the rows: what was added since is indexed when the index is next used.
  void AddIndex(RunContext& ctx, const sstring& indexName, std::string_view columnName);
  void AddUniqueIndex(RunContext& ctx, const sstring& indexName, std::string_view columnName);
  void DropIndex(RunContext& ctx, const sstring& indexName);
  // Brings the index that AddIndex made on a column up to date, if there is one.
  void UpdateIndex(RunContext& ctx, std::string_view columnName);
  // The rows that have one of the values in a column, in their order. Nothing when there is no index from AddIndex on
  // the column, or when reading all rows is faster.
  std::optional<std::vector<rownum_t>> FindRows(RunContext& ctx, colnum_t col, const std::vector<int64_t>& values);
  std::unique_ptr<UniqueIndex> GetUniqueIndex(RunContext& ctx, colnum_t col) override;
  // All rows with a cell from `least` to `most` are in this range. It is small only in columns that ascend.
  RowRange FindRange(RunContext& ctx, colnum_t col, int64_t least, int64_t most);

 private:
  friend std::unique_ptr<LocalFileTable> NewLocalFileTable(RunContext& ctx, DatabaseFiles& database, ConfigNode* header,
                                                           std::string_view name);
  friend std::unique_ptr<LocalFileTable> OpenLocalFileTable(RunContext& ctx, DatabaseFiles& database,
                                                            std::string_view name, bool readOnly);

  // What belongs to a column beside its cells.
  struct ColumnFiles {
    std::unique_ptr<ItemNums> itemNums;  // both are opened when they are needed
    std::unique_ptr<IntegerLists> lists;
    bool listsAreWritable = false;
    uint32_t nextListNum = 0;  // up to listNumsEnd: free lists
    uint32_t listNumsEnd = 0;
    uint32_t listNumsAtOnce = 64;  // to take next
    int64_t nextNumber = 0;        // for auto-increment; 0 until it is needed
  };

  LocalFileTable(RunContext& ctx, DatabaseFiles& database, std::string_view name, ConfigNode* header, bool readOnly);
  void OpenData(RunContext& ctx);
  void Flush(RunContext& ctx);

  const char* GetRow(RunContext& ctx, rownum_t row);
  char* GetRowForWriting(RunContext& ctx, rownum_t row);
  char* AddRowsAt(RunContext& ctx, rownum_t first, rownum_t count);

  sstring GetColumnFilesDirectory(RunContext& ctx);
  sstring GetListsDirectory(RunContext& ctx, colnum_t col);
  IntegerLists& GetListsForWriting(RunContext& ctx, colnum_t col);
  uint32_t GetListForWriting(RunContext& ctx, rownum_t row, colnum_t col);
  uint32_t GetFreeListNum(RunContext& ctx, ColumnFiles& files);

  int64_t GetNextNumber(RunContext& ctx, colnum_t col);
  int64_t FindNextNumber(RunContext& ctx, colnum_t col);
  void SaveNextNumbers(RunContext& ctx);

  void RequireWritable(RunContext& ctx);
  // Puts a file of rows in the place of data.tbl.
  void ReplaceRows(RunContext& ctx, const sstring& newDataPath);

  struct LockedIndex;
  colnum_t GetIntegerColumn(RunContext& ctx, std::string_view columnName);
  sstring FindIndex(RunContext& ctx, colnum_t col, std::string_view type);
  void RegisterIndex(RunContext& ctx, const sstring& indexName, std::string_view columnName, const char* type);
  bool IndexNewRows(RunContext& ctx, LockedIndex& index, colnum_t col);
  void NoteIndexedRows(RunContext& ctx, LockedIndex& index);
  void ForgetIndices(RunContext& ctx);
  std::unique_ptr<UniqueIndex> MakeUniqueIndex(RunContext& ctx, colnum_t col);
  void NoteAscendingColumns(RunContext& ctx);
  std::unique_ptr<UniqueIndex> GetStoredUniqueIndex(RunContext& ctx, const sstring& indexName, colnum_t col);

  RunContext& ctx;  // for the destructor
  bool readOnly;
  bool dropOnClose = false;
  bool isClosed = false;
  sstring directory;                          // without a "/" at its end
  std::unique_ptr<FileWatch> directoryWatch;  // null for a new table
  sstring dataPath;
  size_t rowSize = 0;
  bool hasSets = false;
  std::vector<ColumnFiles> columnFiles;

  std::optional<FileWatch> dataWatch;
  std::optional<CachingBuffer> data;
  rownum_t savedRows = 0;               // with sets: these rows are in the file, and their sets too
  rownum_t indexedRows = 0;             // an index may know what the cells of these rows hold
  std::optional<FileLock> cellChanges;  // held since such cells changed: nobody uses an index meanwhile
};

// Makes a new table of a database, with the columns that the header describes; an older one of that name is gone. Each
// column is a node named after it:
//
//   bytes = {
//     table_field_type = "int64"      int, int8, int16, int32, int64, float, database_itemnum, custom_itemnum, set
//     table_field_name = "bytes"      the name, if the node has another
//     database_field_name = "bytes"   the field whose items the column holds, by default "field_name"
//     auto_increment = true
//   }
std::unique_ptr<LocalFileTable> NewLocalFileTable(RunContext& ctx, DatabaseFiles& database, ConfigNode* header,
                                                  std::string_view name);
// Opens a table that exists.
std::unique_ptr<LocalFileTable> OpenLocalFileTable(RunContext& ctx, DatabaseFiles& database, std::string_view name,
                                                   bool readOnly);

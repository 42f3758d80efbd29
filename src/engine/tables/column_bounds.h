#pragma once

#include <string>
#include <vector>

#include "engine/items/caching_buffer.h"
#include "engine/tables/row_ranges.h"

// The least and the greatest value that each column of integers has in each 65,536 rows of a file table. Log entries
// come mostly in the order of their times: so whoever looks for a day passes over nearly all rows, also when some log
// lines came late. Tables with fewer rows have none.
class ColumnBounds {
 public:
  static constexpr rownum_t rowsPerBlock = 65'536;

  ColumnBounds(const Table& table, size_t rowSize, const std::string& tableDirectory);

  // All rows with a cell from `least` to `most` are in these ranges. Those that nobody has taken in can hold anything,
  // and so can those that had left the file (LocalFileTable::LeaveOutRows) before.
  RowRanges Find(colnum_t col, int64_t least, int64_t most);

  // For the writer: takes in the rows that it does not know yet, those in the file and those still to be written.
  void AddRows(CachingBuffer& rows, rownum_t rowsInFile, rownum_t rowCount);
  // Before rows are cut off the end.
  void CutRows(rownum_t rowCount);
  // Before a cell changes in its place.
  void PrepareChange(rownum_t row) {
    if (row < numRows || !isRead) Forget();
  }
  // Before other rows take the place of these.
  void Forget();
  void Save();

 private:
  struct Bounds {
    int64_t least = INT64_MAX;
    int64_t greatest = INT64_MIN;
  };

  void Read();
  bool MayLackRows(const Bounds* block) const;
  void AddBlockRows(const char* rows, rownum_t count);

  const size_t rowSize;
  const std::string path;
  std::vector<TableColumn> integers;  // the columns that have bounds
  std::vector<size_t> placeOfColumn;  // among them

  bool isRead = false;  // what follows is right
  bool isChanged = false;
  rownum_t numRows = 0;        // that were taken in
  std::vector<Bounds> bounds;  // of all columns in the first block, then in the second and so on
};

#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "base/mapped_file.h"
#include "engine/tables/local_file_table.h"

// The cells of some columns in a nameless file, for whoever needs one column after the other of a table that is larger
// than the memory: the table itself is read only once.
class ColumnCopies {
 public:
  static constexpr rownum_t rowsInBlock = 1 << 16;

  // Copies the rows from this one on. The cells of the columns have four bytes.
  ColumnCopies(const LocalFileTable& table, std::vector<colnum_t> columns, rownum_t firstRow);

  // Whether these are the rows that were copied, of this column, too.
  bool Has(colnum_t col, RowRange rows) const {
    return rows.first == firstRow && rows.end == endRow && FindPlace(col) < columns.size();
  }
  // The cells of a column in one block, one after the other. Blocks follow one another from the first row on; the last
  // one may be shorter.
  const char* ReadBlock(colnum_t col, rownum_t first, size_t count, std::vector<char>& buffer) const;

 private:
  size_t FindPlace(colnum_t col) const { return std::ranges::find(columns, col) - columns.begin(); }

  const std::vector<colnum_t> columns;
  const rownum_t firstRow, endRow;
  std::optional<MappedFile> file;  // blocks of rows, in which the cells of a column lie together
};

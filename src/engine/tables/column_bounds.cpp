/*
 * Keeps the least and greatest value of each integer column for blocks of rows, so that a search
 * can leave out blocks that cannot hold a wanted value. AddRows extends the bounds as the table
 * grows, CutRows and Forget take rows back, and Save writes them to a file that Read loads when
 * they are first needed. numRows tells how many rows the bounds cover; rows behind it are unknown,
 * and Find includes them.
 */
#include "engine/tables/column_bounds.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "base/file_trees.h"
#include "base/files.h"
#include "engine/tables/table_cells.h"

// The file bounds.dat, all of little-endian 64-bit integers:
//
//   the number of rows; the number of columns of integers, sets left out
//   for each block of 65,536 rows, and in it for each of these columns: the least value, the greatest value
static_assert(std::endian::native == std::endian::little);

namespace {

constexpr size_t noPlace = static_cast<size_t>(-1);

// Rounds up: 65,536 rows are one block, 65,537 are two.
constexpr size_t CountBlocks(rownum_t rows) {
  return rows / ColumnBounds::rowsPerBlock + (rows % ColumnBounds::rowsPerBlock != 0);
}

// Widens least and greatest by one column's cells, stepping from row to row. A null is replaced by
// the bound itself and so changes nothing. Cells are copied out with memcpy because they need not
// be aligned in a row.
template <class Cell>
void FindBounds(const char* cell, size_t rowSize, rownum_t count, int64_t& least, int64_t& greatest) {
  constexpr int64_t null = sizeof(Cell) == sizeof(int32_t) ? nullInt32 : nullInt;
  int64_t low = least, high = greatest;
  for (const char* end = cell + count * rowSize; cell != end; cell += rowSize) {
    Cell value;
    memcpy(&value, cell, sizeof value);
    bool isNull = value == null;
    low = std::min<int64_t>(low, isNull ? low : value);
    high = std::max<int64_t>(high, isNull ? high : value);
  }
  least = low;
  greatest = high;
}

}  // namespace

ColumnBounds::ColumnBounds(const Table& table, size_t rowSize, const std::string& tableDirectory)
    : rowSize(rowSize), path(tableDirectory + "/bounds.dat") {
  for (const TableColumn& column : table.GetSchema()) {
    bool hasBounds = column.IsInteger() && column.type != tct_set;
    // Keeps one entry per schema column, so that Find can go from a column's number to its place
    // within a block.
    placeOfColumn.push_back(hasBounds ? integers.size() : noPlace);
    if (hasBounds) integers.push_back(column);
  }
}

// Without a file, or with one that does not fit the columns, no rows are known.
void ColumnBounds::Read() {
  if (std::exchange(isRead, true)) return;
  auto bytes = ReadFileIfExists(path);
  uint64_t header[2];
  if (!bytes || bytes->size() < sizeof header) return;
  memcpy(header, bytes->data(), sizeof header);
  size_t count = CountBlocks(header[0]) * integers.size();
  // The exact size is required, so a file that was cut short, or written for another number of
  // integer columns, is ignored as a whole.
  if (header[1] != integers.size() || bytes->size() != sizeof header + count * sizeof(Bounds)) return;
  bounds.resize(count);
  memcpy(bounds.data(), bytes->data() + sizeof header, count * sizeof(Bounds));
  numRows = header[0];
}

void ColumnBounds::Save() {
  // Tables of less than one block get no file. The mark is reset in that case too.
  if (!std::exchange(isChanged, false) || numRows < rowsPerBlock) return;
  uint64_t header[2] = {numRows, integers.size()};
  std::string bytes(reinterpret_cast<const char*>(header), sizeof header);
  bytes.append(reinterpret_cast<const char*>(bounds.data()), bounds.size() * sizeof(Bounds));
  WriteTemporaryFile(bytes, path);
}

void ColumnBounds::Forget() {
  DeleteFileRetry(path);
  // Keeps a later Read from loading anything; AddRows then starts again at row 0.
  isRead = true;
  numRows = 0;
  bounds.clear();
}

// The bounds of the last block may stay wider than its rows.
void ColumnBounds::CutRows(rownum_t rowCount) {
  Read();
  if (rowCount >= numRows) return;
  // The old file still describes the rows that were cut, and others may take their place before
  // the next Save. So it goes at once.
  DeleteFileRetry(path);
  numRows = rowCount;
  bounds.resize(CountBlocks(rowCount) * integers.size());
  isChanged = true;
}

void ColumnBounds::AddRows(CachingBuffer& rows, rownum_t rowsInFile, rownum_t rowCount) {
  if (rowCount < rowsPerBlock) return;
  Read();
  while (numRows < rowCount) {
    rownum_t endOfBlock = (numRows / rowsPerBlock + 1) * rowsPerBlock;
    // A step ends at the end of a block or at rowsInFile, whichever comes first, so GetBytes is
    // never asked for rows from both sides of that border. With 65,536 rows known, 70,000 in the
    // file and 140,000 in total, the steps end at 70,000, 131,072 and 140,000.
    rownum_t count = std::min(endOfBlock, numRows < rowsInFile ? rowsInFile : rowCount) - numRows;
    AddBlockRows(rows.GetBytes(numRows * rowSize, count * rowSize), count);
    isChanged = true;
  }
}

// All of one block.
void ColumnBounds::AddBlockRows(const char* rows, rownum_t count) {
  const size_t first = numRows / rowsPerBlock * integers.size();
  // Adds entries when a block begins. For a block that is partly known the size stays the same,
  // and its bounds are widened.
  bounds.resize(first + integers.size());
  for (size_t i = 0; i < integers.size(); i++) {
    auto& [least, greatest] = bounds[first + i];
    const char* cell = rows + integers[i].offset;
    switch (integers[i].integerBytes) {
      case 1:
        FindBounds<int8_t>(cell, rowSize, count, least, greatest);
        break;
      case 2:
        FindBounds<int16_t>(cell, rowSize, count, least, greatest);
        break;
      case 8:
        FindBounds<int64_t>(cell, rowSize, count, least, greatest);
        break;
      default:
        FindBounds<int32_t>(cell, rowSize, count, least, greatest);
    }
  }
  numRows += count;
}

// Rows that are left out of the file read as 0 in all columns.
bool ColumnBounds::MayLackRows(const Bounds* block) const {
  return std::all_of(block, block + integers.size(),
                     [](const Bounds& column) { return column.least <= 0 && column.greatest >= 0; });
}

RowRanges ColumnBounds::Find(colnum_t col, int64_t least, int64_t most) {
  if (placeOfColumn[col] == noPlace) return allRows;
  Read();
  RowRanges ranges;
  auto add = [&](rownum_t first, rownum_t end) {
    if (!ranges.empty() && ranges.back().end == first) {
      ranges.back().end = end;
    } else {
      ranges.push_back({first, end});
    }
  };
  for (rownum_t row = 0; row < numRows; row += rowsPerBlock) {
    const Bounds* block = &bounds[row / rowsPerBlock * integers.size()];
    const auto& [lowest, greatest] = block[placeOfColumn[col]];
    // For values from 10 to 20, a block with 15 to 30 is kept and one with 21 to 40 is left out.
    // One with 0 to 5 is kept if the bounds of all other columns hold 0 too, as they may then miss
    // values of rows that were left out of the file.
    if ((lowest <= most && greatest >= least) || MayLackRows(block)) add(row, std::min(row + rowsPerBlock, numRows));
  }
  // Nothing is known of the rows from numRows on, so they must be searched. If the last block was
  // kept, add joins them to its range.
  add(numRows, RowRange().end);
  return ranges;
}

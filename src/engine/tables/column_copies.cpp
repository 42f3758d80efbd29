/*
 * Copies chosen columns of a table into a file in which each block of rows holds its cells column
 * by column, so that one column can be read without the others. The constructor does the whole
 * copy in one pass; ReadBlock only computes where a piece lies.
 */
#include "engine/tables/column_copies.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/system_facts.h"

namespace {

constexpr size_t cellSize = sizeof(int32_t);

}  // namespace

ColumnCopies::ColumnCopies(const LocalFileTable& table, std::vector<colnum_t> itsColumns, rownum_t firstRow)
    : columns(std::move(itsColumns)), firstRow(firstRow), endRow(table.GetNumRows()) {
  const std::string path = HiddenSiblingPath(table.GetDirectory() + "/columns");
  file.emplace(path, MappedFile::ReadWrite);
  // The open file outlives its name, so its space is freed even when the process is killed.
  unlink(path.c_str());
  std::vector<char> buffer, cells;
  for (rownum_t first = firstRow; first < endRow; first += rowsInBlock) {
    const size_t count = std::min(rowsInBlock, endRow - first);
    const char* rows = table.RequireRows(first, count, buffer);
    cells.resize(columns.size() * count * cellSize);
    char* cell = cells.data();
    for (colnum_t col : columns) {
      const char* source = rows + table.GetSchema()[col].offset;
      for (size_t i = 0; i < count; i++, source += table.GetRowSize(), cell += cellSize) memcpy(cell, source, cellSize);
    }
    file->Append({cells.data(), cells.size()});
  }
}

const char* ColumnCopies::ReadBlock(colnum_t col, rownum_t first, size_t count, std::vector<char>& buffer) const {
  buffer.resize(std::max(buffer.size(), count * cellSize));
  // `count` must be the full length of the block, as it is also the distance between its columns.
  // With two columns and copies from row 0, place 1 in the block of 1000 rows at 65,536 starts at
  // cell 65,536 * 2 + 1000 = 132,072.
  const uint64_t cellsBefore = (first - firstRow) * columns.size() + FindPlace(col) * count;
  if (!file->TryRead(cellsBefore * cellSize, buffer.data(), count * cellSize))
    throw Error("$lang_messages.ERROR_READING_MAPPED_FILE", {"columns", SystemErrorText(errno)});
  return buffer.data();
}

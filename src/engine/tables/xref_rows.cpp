/*
 * Copies the columns that several totals need out of table rows into one vector for each column.
 * Begin collects the columns, Add appends rows, and SortBy puts all vectors into the order of one
 * column's items, after which GetWords and GetNumbers hand them out. Clear makes room for other
 * rows with the same columns.
 */
#include "engine/tables/xref_rows.h"

#include <algorithm>
#include <type_traits>

#include "engine/tables/sort_entries.h"
#include "engine/tables/table_cells.h"

namespace {

template <class Columns>
auto Find(Columns& columns, const TableColumn& column, bool isOther) {
  // The offset identifies a column, so totals that use the same cell share one copy. The flag
  // keeps apart the two halves of a wide key, and a plain count from the values of its column.
  return std::ranges::find_if(
      columns, [&](const auto& known) { return known.column.offset == column.offset && known.isOther == isOther; });
}

// Calls body(i, cell) for each row. The kind of the column is looked at once.
template <class Body>
void ForEachIntCell(const char* rows, size_t rowSize, size_t count, const TableColumn& column, Body&& body) {
  auto go = [&]<class Cell>(Cell) {
    for (size_t i = 0; i < count; i++) {
      const Cell cell = ReadCell<Cell>(rows + i * rowSize, column);
      // A 32-bit null would lose its meaning when widened, so it becomes the 64-bit one.
      body(i, std::is_same_v<Cell, int32_t> && cell == nullInt32 ? nullInt : int64_t{cell});
    }
  };
  switch (column.integerBytes) {
    case 1:
      return go(int8_t{});
    case 2:
      return go(int16_t{});
    case 8:
      return go(int64_t{});
    default:
      return go(int32_t{});
  }
}

template <class Value>
void Sort(std::vector<Value>& values, std::vector<Value>& room, const std::vector<uint64_t>& order) {
  room.resize(order.size());
  // The lower 32 bits of an entry are the old place of the row. After the swap the old vector
  // serves as room for the next column.
  for (size_t i = 0; i < order.size(); i++) room[i] = values[static_cast<uint32_t>(order[i])];
  values.swap(room);
}

}  // namespace

void XrefRows::Begin(const std::vector<const XrefColumns*>& columnsOfTotals) {
  words.clear();
  numbers.clear();
  count = 0;
  auto add = [](auto& columns, const TableColumn& column, bool isOther) {
    if (Find(columns, column, isOther) == columns.end()) columns.push_back({column, isOther});
  };
  for (const XrefColumns* columns : columnsOfTotals) {
    for (const TableColumn& key : columns->keys) {
      add(words, key, false);
      // A word has 32 bits, so a wider key takes a second one for its higher half.
      if (key.integerBytes > 4) add(words, key, true);
    }
    for (const TableColumn& set : columns->sets) add(words, set, false);
    for (const auto& [column, aggregation] : columns->numbers)
      add(numbers, column, columns->rowsAreEntries && aggregation == Aggregation::Count);
  }
}

void XrefRows::Add(const char* rows, size_t rowSize, size_t added) {
  constexpr size_t rowsAtOnce = 256;  // that stay in the processor's nearest cache for all columns
  // All vectors get their full size first, and the blocks below then fill them from count on.
  for (WordColumn& column : words) column.words.values.resize(count + added);
  for (NumberColumn& column : numbers) column.values.resize(count + added);
  for (const char* end = rows + added * rowSize; rows != end;) {
    const size_t here = std::min<size_t>(rowsAtOnce, (end - rows) / rowSize);
    for (WordColumn& column : words) {
      Words added = std::move(column.words);
      const int shift = column.isOther ? 32 : 0;
      ForEachIntCell(rows, rowSize, here, column.column,
                     [&](size_t i, int64_t cell) { added.Set(count + i, static_cast<uint32_t>(cell >> shift)); });
      column.words = std::move(added);
    }
    for (NumberColumn& column : numbers) {
      Number* values = &column.values[count];
      if (column.isOther) {
        // Where rows are entries, each counts as 1 and its cell is not read.
        for (size_t i = 0; i < here; i++) values[i].integer = 1;
      } else if (column.column.type == tct_float) {
        for (size_t i = 0; i < here; i++) values[i].real = ReadCell<double>(rows + i * rowSize, column.column);
      } else {
        ForEachIntCell(rows, rowSize, here, column.column, [&](size_t i, int64_t cell) { values[i].integer = cell; });
      }
    }
    count += here;
    rows += here * rowSize;
  }
}

void XrefRows::SortBy(const TableColumn& items) {
  const std::vector<uint32_t>& itemsOfRows = GetWords(items).values;
  order.resize(count);
  // Item 7 in row 2 becomes 7 << 32 | 2, so one integer carries both the sort key and the row;
  // there must be fewer than 2^32 rows. The order is complete before any column moves, as the
  // items are among the columns moved.
  for (size_t i = 0; i < count; i++) order[i] = uint64_t{itemsOfRows[i]} << 32 | i;
  SortByKey(order, roomForOrder, [](uint64_t entry) { return static_cast<uint32_t>(entry >> 32); });
  for (WordColumn& column : words) Sort(column.words.values, roomForWords, order);
  for (NumberColumn& column : numbers) Sort(column.values, roomForNumbers, order);
}

void XrefRows::Clear() {
  count = 0;
  // Keeps the memory of the values for the next Add, but nothing else that the words have
  // gathered.
  for (WordColumn& column : words) column.words = {std::move(column.words.values)};
}

const XrefRows::Words& XrefRows::GetWords(const TableColumn& column, bool higherHalf) const {
  // The result of Find is used unchecked, so ask only for columns that were given to Begin.
  return Find(words, column, higherHalf)->words;
}

const XrefRows::Number* XrefRows::GetNumbers(const TableColumn& column, bool isCount) const {
  return Find(numbers, column, isCount)->values.data();
}

/*
 * Builds the index in two passes over the column: the first finds the highest value, which decides
 * between a vector indexed by value and a hash map, and the second enters the rows. Both store the
 * row + 1, so 0 means that a value is still free.
 */
#include "engine/tables/unique_index.h"

#include <algorithm>

#include "base/errors.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/table_cells.h"

namespace {

// The two halves of a value are its key in the hash map.
struct Key {
  explicit Key(int64_t value) { memcpy(halves, &value, sizeof halves); }
  int32_t halves[2];
};

}  // namespace

UniqueIndex::UniqueIndex(LocalFileTable& table, colnum_t col) : numRows(table.GetNumRows()) {
  const TableColumn& column = table.GetColumn(col);
  const char* rows = table.GetRows();
  const size_t rowSize = table.GetRowSize();
  auto forEachValue = [&](auto&& use) {
    for (rownum_t row = 0; row < numRows; row++) {
      const int64_t value = ReadIntCell(rows + row * rowSize, column);
      const bool isNull = value == nullInt || (value == 0 && column.HoldsItems());
      if (!isNull) use(value, row);
    }
  };
  uint64_t highest = 0;  // negative values are the highest here
  forEachValue([&](int64_t value, rownum_t) { highest = std::max(highest, static_cast<uint64_t>(value)); });

  auto take = [&](auto& rowOfItsValue, rownum_t row) {
    if (rowOfItsValue != 0) throw Error("$lang_messages.ERROR_KSQL_SEVERAL_PARTNERS", {table.GetName(), column.name});
    rowOfItsValue = static_cast<std::remove_reference_t<decltype(rowOfItsValue)>>(row + 1);
  };
  // The few rows of a small table are looked up for all those of a big one.
  constexpr uint64_t fewValues = 1 << 20;
  // The vector holds 32-bit row numbers, hence the limit on rows. With 1000 rows it is used up to
  // a highest value of 1052575. A negative value, huge when unsigned, leads to the hash map.
  if (numRows < INT32_MAX && highest < 4 * numRows + fewValues) {
    dense.resize(highest + 1);
    forEachValue([&](int64_t value, rownum_t row) { take(dense[value], row); });
    rowOfValue = dense;
  } else {
    sparse = std::make_unique<MultiIntegerHashMap>(2);
    forEachValue([&](int64_t value, rownum_t row) { take(sparse->GetValue(Key(value).halves), row); });
  }
}

// Members are initialised in the order of their declaration, so the span is taken before the file
// is moved from.
UniqueIndex::UniqueIndex(std::unique_ptr<MappedFile> mapped, rownum_t numRows)
    : numRows(numRows), rowOfValue(mapped->Elements<const int32_t>()), file(std::move(mapped)) {}

rownum_t UniqueIndex::LookupSparse(int64_t value) const {
  const uint64_t* row = sparse->FindValue(Key(value).halves);
  return row ? *row - 1 : noRow;
}

#include "engine/tables/unique_index.h"

#include <algorithm>

#include "engine/tables/table_cells.h"

namespace {

// The two halves of a value are its key in the hash map.
struct Key {
  explicit Key(int64_t value) { memcpy(halves, &value, sizeof halves); }
  int32_t halves[2];
};

}  // namespace

UniqueIndex::UniqueIndex(const char* rows, rownum_t numRows, size_t rowSize, const TableColumn& column)
    : numRows(numRows) {
  auto forEachValue = [&](auto&& use) {
    for (rownum_t row = 0; row < numRows; row++) {
      int64_t value = ReadIntCell(rows + row * rowSize, column);
      if (value >= 0) use(static_cast<uint64_t>(value), row);
    }
  };
  uint64_t numValues = 0;
  forEachValue([&](uint64_t value, rownum_t) { numValues = std::max(numValues, value + 1); });

  // The few items of a filter are looked up for all rows of a big table.
  constexpr uint64_t fewValues = 1 << 20;
  if (numRows < INT32_MAX && numValues <= 4 * numRows + fewValues) {
    dense.resize(numValues);
    forEachValue([&](uint64_t value, rownum_t row) { dense[value] = static_cast<int32_t>(row + 1); });
    rowOfValue = dense;
  } else {
    sparse = std::make_unique<MultiIntegerHashMap>(2);
    forEachValue([&](uint64_t value, rownum_t row) { sparse->GetValue(Key(value).halves) = row; });
  }
}

UniqueIndex::UniqueIndex(std::unique_ptr<MappedFile> mapped, rownum_t numRows)
    : numRows(numRows), rowOfValue(mapped->Elements<const int32_t>()), file(std::move(mapped)) {}

rownum_t UniqueIndex::LookupSparse(int64_t value) const {
  const uint64_t* row = sparse->FindValue(Key(value).halves);
  return row ? *row : noRow;
}

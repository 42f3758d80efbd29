#include <algorithm>
#include <queue>

#include "base/errors.h"
#include "base/file_trees.h"
#include "engine/tables/local_file_table.h"
#include "engine/tables/sort_entries.h"
#include "engine/tables/sort_values.h"

// Large tables are sorted in runs, which bounds the memory. The runs lie one after the other in a file of their own and
// are merged into the new data.tbl.

namespace {

struct RowSorter {
  size_t rowSize;
  std::vector<SortValues> keys = {};
  std::vector<SortEntry> entries = {}, room = {};

  // Appends the rows to the file in their order.
  void WriteSorted(const char* rows, uint32_t count, CachingBuffer& target) {
    entries.resize(count);
    for (uint32_t i = 0; i < count; i++) entries[i].row = i;
    // The key that decides comes last: the others are the order that it leaves as it is.
    for (auto key = keys.rbegin(); key != keys.rend(); ++key) {
      for (SortEntry& entry : entries) entry.value = key->Get(rows + entry.row * rowSize);
      SortByValue(entries, room);
    }
    uint64_t position = target.GetFileSize();
    constexpr uint32_t ahead = 16;  // rows to fetch from memory before they are needed
    for (uint32_t i = 0; i < count; i++, position += rowSize) {
      __builtin_prefetch(rows + entries[std::min(i + ahead, count - 1)].row * rowSize);
      target.Write(position, rows + entries[i].row * rowSize, rowSize);
    }
  }

  void MergeRuns(CachingBuffer& buffer, rownum_t numRows, rownum_t rowsPerRun, CachingBuffer& target) {
    const char* runs = buffer.GetBytes(0, numRows * rowSize);
    struct Head {
      uint64_t value;  // of the first key
      const char* row;
      const char* end;
    };
    auto comesLater = [&](const Head& a, const Head& b) {
      if (a.value != b.value) return a.value > b.value;
      for (size_t i = 1; i < keys.size(); i++) {
        uint64_t valueOfA = keys[i].Get(a.row), valueOfB = keys[i].Get(b.row);
        if (valueOfA != valueOfB) return valueOfA > valueOfB;
      }
      return a.row > b.row;
    };
    std::priority_queue<Head, std::vector<Head>, decltype(comesLater)> heads(comesLater);
    auto push = [&](const char* row, const char* end) {
      if (row != end) heads.push({keys[0].Get(row), row, end});
    };
    for (rownum_t first = 0; first < numRows; first += rowsPerRun)
      push(runs + first * rowSize, runs + std::min(first + rowsPerRun, numRows) * rowSize);

    for (rownum_t row = 0; !heads.empty(); row++) {
      if (row % rowsPerRun == 0) buffer.ReleaseMemory();
      Head head = heads.top();
      heads.pop();
      target.Write(row * rowSize, head.row, rowSize);
      push(head.row + rowSize, head.end);
    }
  }
};

}  // namespace

void LocalFileTable::SortInRuns(const std::vector<SortKey>& keys, rownum_t rowsPerRun) {
  std::string newDataPath = GetNewDataPath();
  RowSorter sorter{rowSize};
  for (const SortKey& key : keys) {
    if (key.column >= GetNumColumns())
      throw PlainError("The table " + name + " has no column " + std::to_string(key.column));
    sorter.keys.emplace_back(*this, key);
  }
  if (numRows < 2 || keys.empty()) return;
  const char* rows = GetRows();

  std::string runsPath = directory + "/data.tbl.runs";
  bool isOneRun = numRows <= rowsPerRun;
  DeleteFileRetry(runsPath);
  {
    CachingBuffer runs(isOneRun ? newDataPath : runsPath, false);
    for (rownum_t first = 0; first < numRows; first += rowsPerRun) {
      sorter.WriteSorted(rows + first * rowSize, static_cast<uint32_t>(std::min(numRows - first, rowsPerRun)), runs);
      data->ReleaseMemory();
    }
    runs.Flush();
    if (!isOneRun) {
      CachingBuffer target(newDataPath, false);
      sorter.MergeRuns(runs, numRows, rowsPerRun, target);
      target.Flush();
    }
  }
  DeleteFileRetry(runsPath);
  ReplaceRows(newDataPath);
}

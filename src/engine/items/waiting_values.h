#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/mapped_file.h"

struct ListValue {
  uint32_t listnum;
  int32_t value;
};

// Values on their way to their lists. With many lists, going to a list takes longer than all the rest; so the values
// wait until there are enough of them to go through the lists in order, block by block.
class WaitingValues {
 public:
  // The lists of a block stay in the processor's cache, so that those of the first one need not wait.
  static constexpr int blockBits = 12;
  static constexpr uint32_t blockSize = 1 << blockBits;

  void Add(ListValue value) { recent.push_back(value); }
  bool IsEmpty() const { return recent.empty() && runEnds.empty(); }
  size_t GetNumInMemory() const { return recent.size(); }
  // Moves the values from the memory to a nameless file in this directory.
  void MoveToFile(const std::string& directory);
  // Hands out all values. Those of one list come in the order in which they were added.
  template <class Take>
  void TakeAll(Take&& take);

 private:
  void SortByBlock();

  std::vector<ListValue> recent;
  std::optional<MappedFile> file;
  std::vector<size_t> runEnds;  // the file holds runs of values, each sorted by block
};

template <class Take>
void WaitingValues::TakeAll(Take&& take) {
  SortByBlock();
  std::vector<std::span<const ListValue>> runs;
  size_t start = 0;
  for (size_t end : runEnds) {
    runs.push_back(file->Elements<const ListValue>().subspan(start, end - start));
    start = end;
  }
  runs.push_back(recent);
  for (uint64_t blockEnd = blockSize; !runs.empty(); blockEnd += blockSize) {
    for (std::span<const ListValue>& run : runs) {
      size_t i = 0;
      for (; i < run.size() && run[i].listnum < blockEnd; i++) take(run[i]);
      run = run.subspan(i);
    }
    std::erase_if(runs, [](auto& run) { return run.empty(); });
  }
  recent.clear();
  runEnds.clear();
  file.reset();
}

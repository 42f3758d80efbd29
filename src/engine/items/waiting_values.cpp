/*
 * Sorts the waiting values by block and appends them to the file as one more run, for TakeAll to
 * merge with those still in memory.
 */
#include "engine/items/waiting_values.h"

#include <unistd.h>

#include <algorithm>

void WaitingValues::MoveToFile(const std::string& directory) {
  SortByBlock();
  if (!file) {
    std::string path = directory + "waiting.dat";
    unlink(path.c_str());
    file.emplace(path, MappedFile::ReadWrite);
    // The open file outlives its name, so the system frees it once it is closed, even after a
    // crash.
    unlink(path.c_str());
  }
  file->Append({reinterpret_cast<const char*>(recent.data()), recent.size() * sizeof(ListValue)});
  runEnds.push_back(file->Size() / sizeof(ListValue));
  recent.clear();
}

// A radix sort, which keeps the order within a block.
void WaitingValues::SortByBlock() {
  uint32_t highest = 0;
  for (ListValue value : recent) highest = std::max(highest, value.listnum);
  // With 5000 as the highest, 5000 >> 12 is 1 and 5000 >> 20 is 0: one pass.
  for (int shift = blockBits; shift < 32 && highest >> shift != 0; shift += 8) {
    auto digit = [shift](ListValue value) { return value.listnum >> shift & 0xFF; };
    size_t starts[257] = {};
    for (ListValue value : recent) starts[digit(value) + 1]++;
    // Turns the counts into the place where each digit starts.
    for (int i = 0; i < 256; i++) starts[i + 1] += starts[i];
    std::vector<ListValue> sorted(recent.size());
    for (ListValue value : recent) sorted[starts[digit(value)]++] = value;
    recent = std::move(sorted);
  }
}

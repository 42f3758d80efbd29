#pragma once

#include <cstdint>
#include <vector>

// A row and the number that decides about its place.
struct SortEntry {
  uint64_t value;
  uint32_t row;
};

// Orders the entries by their values. Equal ones keep their order. The other vector is room to work in, for use again.
void SortByValue(std::vector<SortEntry>& entries, std::vector<SortEntry>& room);
// The same for numbers, by the upper 32 bits alone: those below can say where each number belongs.
void SortByUpperHalf(std::vector<uint64_t>& numbers, std::vector<uint64_t>& room);

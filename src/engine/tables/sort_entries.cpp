#include "engine/tables/sort_entries.h"

#include <array>
#include <cstdlib>

namespace {

uint64_t ValueOf(const SortEntry& entry) {
  return entry.value;
}
uint64_t ValueOf(uint64_t number) {
  return number;
}

// Distributes the entries by one byte after the other, the lowest first. Bytes that are the same everywhere, as most
// are in the values of a column, cost nothing.
template <int firstByte = 0, class Entry>
void SortByBytes(std::vector<Entry>& entries, std::vector<Entry>& room) {
  std::array<std::array<size_t, 256>, 8> counts = {};
  for (const Entry& entry : entries) {
    for (int byte = firstByte; byte < 8; byte++) counts[byte][ValueOf(entry) >> (8 * byte) & 0xFF]++;
  }

  room.resize(entries.size());
  for (int byte = firstByte; byte < 8; byte++) {
    if (entries.empty() || counts[byte][ValueOf(entries[0]) >> (8 * byte) & 0xFF] == entries.size()) continue;
    std::array<size_t, 256> places;
    size_t place = 0;
    for (int i = 0; i < 256; i++) {
      places[i] = place;
      place += counts[byte][i];
    }
    for (const Entry& entry : entries) room[places[ValueOf(entry) >> (8 * byte) & 0xFF]++] = entry;
    entries.swap(room);
  }
}

}  // namespace

void SortByValue(std::vector<SortEntry>& entries, std::vector<SortEntry>& room) {
  SortByBytes(entries, room);
}

void SortByUpperHalf(std::vector<uint64_t>& numbers, std::vector<uint64_t>& room) {
  SortByBytes<4>(numbers, room);
}

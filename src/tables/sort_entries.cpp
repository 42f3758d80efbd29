#include "tables/sort_entries.h"

#include <array>

// Distributes the entries by one byte after the other, the lowest first. Bytes that are the same everywhere, as most
// are in the values of a column, cost nothing.
void SortByValue(std::vector<SortEntry>& entries, std::vector<SortEntry>& room) {
  std::array<std::array<uint32_t, 256>, 8> counts = {};
  for (const SortEntry& entry : entries) {
    for (int byte = 0; byte < 8; byte++) counts[byte][entry.value >> (8 * byte) & 0xFF]++;
  }

  room.resize(entries.size());
  for (int byte = 0; byte < 8; byte++) {
    if (entries.empty() || counts[byte][entries[0].value >> (8 * byte) & 0xFF] == entries.size()) continue;
    std::array<uint32_t, 256> places;
    uint32_t place = 0;
    for (int i = 0; i < 256; i++) {
      places[i] = place;
      place += counts[byte][i];
    }
    for (const SortEntry& entry : entries) room[places[entry.value >> (8 * byte) & 0xFF]++] = entry;
    entries.swap(room);
  }
}

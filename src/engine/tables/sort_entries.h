#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

// Orders the entries by the number that `getKey` gives for each, a function or a member. Equal ones keep their order.
// The other vector is room to work in, for use again.
template <class Entry, class GetKey>
void SortByKey(std::vector<Entry>& entries, std::vector<Entry>& room, GetKey getKey) {
  constexpr size_t numBytes = sizeof(std::invoke_result_t<GetKey, const Entry&>);
  const auto getByte = [&](const Entry& entry, size_t byte) -> size_t {
    return std::invoke(getKey, entry) >> (8 * byte) & 0xFF;
  };
  std::array<std::array<size_t, 256>, numBytes> counts = {};
  for (const Entry& entry : entries) {
    for (size_t byte = 0; byte < numBytes; byte++) counts[byte][getByte(entry, byte)]++;
  }

  // Distributes them by one byte after the other, the lowest first. Bytes that are the same everywhere, as most are in
  // the values of a column, cost nothing.
  room.resize(entries.size());
  for (size_t byte = 0; byte < numBytes; byte++) {
    if (entries.empty() || counts[byte][getByte(entries[0], byte)] == entries.size()) continue;
    std::array<size_t, 256> places;
    size_t place = 0;
    for (size_t i = 0; i < places.size(); i++) {
      places[i] = place;
      place += counts[byte][i];
    }
    for (const Entry& entry : entries) room[places[getByte(entry, byte)]++] = entry;
    entries.swap(room);
  }
}

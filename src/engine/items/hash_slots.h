#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

// What the hash tables of this folder share: where their entries are. An Entry has a `hash` and a `number`, which is 0
// in a free slot.
template <class Entry>
class HashSlots {
 public:
  explicit HashSlots(size_t expectedEntries = 0)
      : slots(std::bit_ceil(std::max<size_t>(expectedEntries * 2, 16))), mask(slots.size() - 1) {}

  // The entry that has this hash and matches, or null. Good until entries are added or removed.
  template <class Matches>
  const Entry* Find(uint32_t hash, Matches&& matches) const {
    for (size_t slot = HomeOf(hash); slots[slot].number != 0; slot = Next(slot)) {
      if (slots[slot].hash == hash && matches(slots[slot])) return &slots[slot];
    }
    return nullptr;
  }
  template <class Matches>
  Entry* Find(uint32_t hash, Matches&& matches) {
    return const_cast<Entry*>(std::as_const(*this).Find(hash, matches));
  }
  // For an entry that is not there.
  void Add(const Entry& entry) {
    if ((numEntries + 1) * 2 > slots.size()) Double();
    Put(entry);
    numEntries++;
  }
  void Remove(Entry& entry);
  // Removes all and keeps the memory.
  void Clear() {
    std::ranges::fill(slots, Entry{});
    numEntries = 0;
  }
  // Fetches the place of an entry that will be looked for.
  void Prefetch(uint32_t hash) const { __builtin_prefetch(&slots[HomeOf(hash)]); }

 private:
  using Slots = std::vector<Entry>;

  size_t HomeOf(uint32_t hash) const { return hash & mask; }
  size_t Next(size_t slot) const { return (slot + 1) & mask; }
  void Put(const Entry& entry) {
    size_t slot = HomeOf(entry.hash);
    while (slots[slot].number != 0) slot = Next(slot);
    slots[slot] = entry;
  }
  void Double();

  Slots slots;  // a power of two, at least half of them free
  size_t mask;  // their number - 1
  size_t numEntries = 0;
};

template <class Entry>
void HashSlots<Entry>::Double() {
  Slots old(slots.size() * 2);
  old.swap(slots);
  mask = slots.size() - 1;
  for (const Entry& entry : old) {
    if (entry.number != 0) Put(entry);
  }
}

// Closes the gap, so that the entries behind it are still found.
template <class Entry>
void HashSlots<Entry>::Remove(Entry& entry) {
  size_t gap = &entry - slots.data();
  for (size_t slot = Next(gap); slots[slot].number != 0; slot = Next(slot)) {
    bool startsBehindGap = ((slot - HomeOf(slots[slot].hash)) & mask) < ((slot - gap) & mask);
    if (startsBehindGap) continue;
    slots[gap] = slots[slot];
    gap = slot;
  }
  slots[gap] = {};
  numEntries--;
}

#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>
#include <vector>

// Puts large tables on large pages of memory, because the processor finds its way to any place in them faster.
template <class T>
struct LargePageAllocator {
  using value_type = T;
  static constexpr size_t pageSize = 2 << 20;

  T* allocate(size_t count) {
    size_t bytes = count * sizeof(T);
    if (bytes < pageSize) return static_cast<T*>(operator new(bytes));
    void* block = operator new(bytes, std::align_val_t(pageSize));
    madvise(block, bytes, MADV_HUGEPAGE);
    return static_cast<T*>(block);
  }
  void deallocate(T* block, size_t count) {
    if (count * sizeof(T) < pageSize) return operator delete(block);
    operator delete(block, std::align_val_t(pageSize));
  }
  bool operator==(const LargePageAllocator&) const { return true; }
};

// What the hash tables of this folder share: where their entries are. An Entry has a `hash` and a `number`, which is 0
// in a free slot.
template <class Entry>
class HashSlots {
 public:
  explicit HashSlots(size_t expectedEntries = 0) : slots(std::bit_ceil(std::max<size_t>(expectedEntries * 2, 16))) {}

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

 private:
  using Slots = std::vector<Entry, LargePageAllocator<Entry>>;

  size_t HomeOf(uint32_t hash) const { return hash & (slots.size() - 1); }
  size_t Next(size_t slot) const { return (slot + 1) & (slots.size() - 1); }
  void Put(const Entry& entry) {
    size_t slot = HomeOf(entry.hash);
    while (slots[slot].number != 0) slot = Next(slot);
    slots[slot] = entry;
  }
  void Double();

  Slots slots;  // a power of two, at least half of them free
  size_t numEntries = 0;
};

template <class Entry>
void HashSlots<Entry>::Double() {
  Slots old(slots.size() * 2);
  old.swap(slots);
  for (const Entry& entry : old) {
    if (entry.number != 0) Put(entry);
  }
}

// Closes the gap, so that the entries behind it are still found.
template <class Entry>
void HashSlots<Entry>::Remove(Entry& entry) {
  size_t gap = &entry - slots.data();
  for (size_t slot = Next(gap); slots[slot].number != 0; slot = Next(slot)) {
    size_t mask = slots.size() - 1;
    bool startsBehindGap = ((slot - HomeOf(slots[slot].hash)) & mask) < ((slot - gap) & mask);
    if (startsBehindGap) continue;
    slots[gap] = slots[slot];
    gap = slot;
  }
  slots[gap] = {};
  numEntries--;
}

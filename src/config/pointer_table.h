#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

// A hash table of pointers whose entries know their own hash: no keys, no nodes, no allocation per entry.
// Linear probing in a table that is at most half full.
template <class T, uint32_t (*HashOf)(const T*)>
class PointerTable {
 public:
  bool empty() const { return count == 0; }

  // The entry of this hash for which `matches` is true, or null.
  template <class Matches>
  T* Find(uint32_t hash, Matches matches) const {
    if (count == 0) return nullptr;
    for (size_t slot = hash & mask;; slot = (slot + 1) & mask) {
      T* entry = slots[slot];
      if (!entry || (HashOf(entry) == hash && matches(entry))) return entry;
    }
  }

  void Insert(T* entry) {
    if (2 * (count + 1) > slots.size()) Grow(count + 1);
    Put(entry);
    ++count;
  }

  void Remove(const T* entry) {
    size_t hole = HashOf(entry) & mask;
    while (slots[hole] != entry) hole = (hole + 1) & mask;
    // Entries that were pushed past the hole move back, so that every search still ends at an empty slot.
    for (size_t slot = (hole + 1) & mask; slots[slot]; slot = (slot + 1) & mask) {
      size_t home = HashOf(slots[slot]) & mask;
      if (((slot - home) & mask) >= ((slot - hole) & mask)) {
        slots[hole] = slots[slot];
        hole = slot;
      }
    }
    slots[hole] = nullptr;
    --count;
  }

  void Clear() {
    slots = {};
    mask = count = 0;
  }

  // Room for n entries.
  void Reserve(size_t n) {
    if (2 * n > slots.size()) Grow(n);
  }

  template <class Visit>
  void ForEach(Visit visit) const {
    for (T* entry : slots) {
      if (entry) visit(entry);
    }
  }

 private:
  void Grow(size_t n) {
    size_t size = std::max<size_t>(slots.size(), 16);
    while (size < 2 * n) size *= 2;
    std::vector<T*> old(size);
    old.swap(slots);
    mask = size - 1;
    for (T* entry : old) {
      if (entry) Put(entry);
    }
  }

  void Put(T* entry) {
    size_t slot = HashOf(entry) & mask;
    while (slots[slot]) slot = (slot + 1) & mask;
    slots[slot] = entry;
  }

  std::vector<T*> slots;
  size_t mask = 0;
  size_t count = 0;
};

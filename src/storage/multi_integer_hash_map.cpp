/*
 * Maps keys of several integers to 64-bit values by open addressing. A slot holds only a hash and
 * a record number, which leads to the key and the value in two arrays that grow in step. Hash and
 * FindSlot serve both lookups, and GetValue also adds.
 */
#include "storage/multi_integer_hash_map.h"

#include <algorithm>

uint32_t MultiIntegerHashMap::Hash(const int32_t* key) const {
  uint64_t hash = 0;
  for (size_t i = 0; i < keyLength; i++) {
    hash = (hash ^ static_cast<uint32_t>(key[i])) * 0x9E3779B97F4A7C15u;
    hash ^= hash >> 32;
  }
  return static_cast<uint32_t>(hash);
}

size_t MultiIntegerHashMap::FindSlot(const int32_t* key, uint32_t hash) const {
  size_t slot = hash & (slots.size() - 1);
  // Ends because at least half of the slots are free. The stored hash is compared first, which
  // mostly spares comparing the keys.
  for (; slots[slot].record != 0; slot = (slot + 1) & (slots.size() - 1)) {
    if (slots[slot].hash == hash && std::equal(key, key + keyLength, &keys[(slots[slot].record - 1) * keyLength]))
      break;
  }
  return slot;
}

const uint64_t* MultiIntegerHashMap::FindValue(const int32_t* key) const {
  uint32_t record = slots[FindSlot(key, Hash(key))].record;
  return record == 0 ? nullptr : &values[record - 1];
}

uint64_t& MultiIntegerHashMap::GetValue(const int32_t* key) {
  uint32_t hash = Hash(key);
  size_t slot = FindSlot(key, hash);
  if (slots[slot].record != 0) return values[slots[slot].record - 1];
  keys.insert(keys.end(), key, key + keyLength);
  values.push_back(0);
  slots[slot] = {hash, static_cast<uint32_t>(values.size())};
  // The ninth key in 16 slots gives 18 > 16, so the table grows to 32.
  if (values.size() * 2 > slots.size()) DoubleSlots();
  return values.back();
}

void MultiIntegerHashMap::DoubleSlots() {
  std::vector<Slot> old(slots.size() * 2);
  old.swap(slots);
  for (const Slot& record : old) {
    // The keys are all different and their hashes are stored, so each record just takes the next
    // free slot.
    if (record.record == 0) continue;
    size_t slot = record.hash & (slots.size() - 1);
    while (slots[slot].record != 0) slot = (slot + 1) & (slots.size() - 1);
    slots[slot] = record;
  }
}

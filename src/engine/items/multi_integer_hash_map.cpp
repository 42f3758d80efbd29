/*
 * Numbers the distinct keys from 1; the slots find a number by hash, and it gives the place of the
 * key's integers in one array and of its value in another.
 */
#include "engine/items/multi_integer_hash_map.h"

#include <algorithm>

uint32_t MultiIntegerHashMap::Hash(const int32_t* key) const {
  uint64_t hash = 0;
  for (size_t i = 0; i < keyLength; i++) {
    hash = (hash ^ static_cast<uint32_t>(key[i])) * 0x9E3779B97F4A7C15u;
    // Multiplying carries differences only upwards, so the upper half is mixed into the lower,
    // which alone is returned.
    hash ^= hash >> 32;
  }
  return static_cast<uint32_t>(hash);
}

const MultiIntegerHashMap::Slot* MultiIntegerHashMap::Find(const int32_t* key, uint32_t hash) const {
  return slots.Find(
      hash, [&](const Slot& slot) { return std::equal(key, key + keyLength, &keys[(slot.number - 1) * keyLength]); });
}

const uint64_t* MultiIntegerHashMap::FindValue(const int32_t* key) const {
  const Slot* slot = Find(key, Hash(key));
  return slot ? &values[slot->number - 1] : nullptr;
}

uint64_t& MultiIntegerHashMap::GetValue(const int32_t* key) {
  uint32_t hash = Hash(key);
  if (const Slot* slot = Find(key, hash)) return values[slot->number - 1];
  keys.insert(keys.end(), key, key + keyLength);
  values.push_back(0);
  // The first key gets number 1, for values[0].
  slots.Add({hash, static_cast<uint32_t>(values.size())});
  return values.back();
}

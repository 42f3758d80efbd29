#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/items/hash_slots.h"

// Finds a number for a key that consists of several integers, such as the result row of a group of equal columns.
class MultiIntegerHashMap {
 public:
  explicit MultiIntegerHashMap(size_t keyLength) : keyLength(keyLength) {}

  // The value of a key. A key that is new gets the value 0. Good until the next key is added.
  uint64_t& GetValue(const int32_t* key);
  // The same for looking only: null for a key that is not there.
  const uint64_t* FindValue(const int32_t* key) const;
  size_t GetNumKeys() const { return values.size(); }

 private:
  struct Slot {
    uint32_t hash = 0;
    uint32_t number = 0;  // of the key, from 1
  };

  uint32_t Hash(const int32_t* key) const;
  const Slot* Find(const int32_t* key, uint32_t hash) const;

  size_t keyLength;
  HashSlots<Slot> slots;
  std::vector<int32_t> keys;  // one after the other
  std::vector<uint64_t> values;
};

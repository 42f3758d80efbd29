#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// Finds a number for a key that consists of several integers, such as the result row of a group of equal columns.
class MultiIntegerHashMap {
 public:
  explicit MultiIntegerHashMap(size_t keyLength) : keyLength(keyLength), slots(16) {}

  // The value of a key. A key that is new gets the value 0. Good until the next key is added.
  uint64_t& GetValue(const int32_t* key);
  // The same for looking only: null for a key that is not there.
  const uint64_t* FindValue(const int32_t* key) const;
  size_t GetNumKeys() const { return values.size(); }

 private:
  struct Slot {
    uint32_t hash = 0;
    uint32_t record = 0;  // from 1; 0 in a free slot
  };

  uint32_t Hash(const int32_t* key) const;
  // The slot that holds the key, or the free one that it belongs into.
  size_t FindSlot(const int32_t* key, uint32_t hash) const;
  void DoubleSlots();

  size_t keyLength;
  std::vector<Slot> slots;    // a power of two, at least half of them free
  std::vector<int32_t> keys;  // of the records, one after the other
  std::vector<uint64_t> values;
};

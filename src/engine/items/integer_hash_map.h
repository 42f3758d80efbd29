#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "base/errors.h"
#include "engine/items/hash_slots.h"

// A value for each of some numbers.
template <class Value>
class IntegerHashMap {
 public:
  struct Record {
    uint32_t key;
    Value value;
  };

  // Null for a key that is not there. Good until the map changes.
  const Value* FindValue(uint32_t key) const {
    const Slot* slot = slots.Find(Hash(key), MatchesOf(key));
    return slot ? &records[slot->number - 1].value : nullptr;
  }
  void SetValue(uint32_t key, const Value& value);
  // The key must be there.
  void Remove(uint32_t key);

  size_t GetNumRecords() const { return records.size(); }
  // In the order of their keys.
  std::vector<Record> GetSortedRecords() const {
    std::vector<Record> sorted = records;
    std::ranges::sort(sorted, {}, &Record::key);
    return sorted;
  }

 private:
  struct Slot {
    uint32_t hash = 0;
    uint32_t number = 0;  // of the record, from 1
  };

  static uint32_t Hash(uint32_t key) { return static_cast<uint32_t>(key * 0x9E3779B97F4A7C15u >> 32); }
  auto MatchesOf(uint32_t key) const {
    return [this, key](const Slot& slot) { return records[slot.number - 1].key == key; };
  }

  HashSlots<Slot> slots;
  std::vector<Record> records;
};

template <class Value>
void IntegerHashMap<Value>::SetValue(uint32_t key, const Value& value) {
  if (const Slot* slot = slots.Find(Hash(key), MatchesOf(key))) {
    records[slot->number - 1].value = value;
    return;
  }
  records.push_back({key, value});
  slots.Add({Hash(key), static_cast<uint32_t>(records.size())});
}

template <class Value>
void IntegerHashMap<Value>::Remove(uint32_t key) {
  Slot* slot = slots.Find(Hash(key), MatchesOf(key));
  if (!slot)
    throw PlainError("IntegerHashMap::Remove() called with key=" + std::to_string(key) +
                     ", but that key does not exist in the map");
  // The last record takes the place of the one that goes.
  uint32_t number = slot->number;
  uint32_t lastKey = records.back().key;
  slots.Find(Hash(lastKey), MatchesOf(lastKey))->number = number;
  slots.Remove(*slot);
  records[number - 1] = std::move(records.back());
  records.pop_back();
}

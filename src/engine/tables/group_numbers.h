#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/items/hash_slots.h"

// Gives each different key a number, from 0, for any number of threads at once.
class GroupNumbers {
 public:
  GroupNumbers() : shards(std::make_unique<Shard[]>(shardCount)) {}

  // What a thread remembers of the keys that it has just seen, which mostly come again.
  class Recent {
    friend class GroupNumbers;
    struct Entry {
      uint64_t key = UINT64_MAX;  // no key
      uint32_t number = 0;
    };
    std::vector<Entry> entries;
  };

  uint32_t GetNumber(uint64_t key, Recent& recent);
  // The keys by their numbers. Nobody may be asking for numbers any more.
  std::vector<uint64_t> GetKeys() const;

 private:
  struct Slot {
    uint32_t hash = 0;
    uint32_t number = 0;  // the key's place in `keys` + 1
  };
  struct Shard {
    std::mutex mutex;
    HashSlots<Slot> slots;
    std::vector<uint64_t> keys;
    std::vector<uint32_t> numbers;
  };
  static constexpr size_t shardCount = 64;

  std::unique_ptr<Shard[]> shards;
  std::atomic<uint32_t> nextNumber = 0;
};

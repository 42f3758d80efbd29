#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "engine/items/hash_slots.h"

// Counts the different values in each of many groups, such as the visitors of each page. Any number of threads may add
// values at once.
class DistinctValues {
 public:
  // Values are at least 1: other numbers are no values, nor is `noValue`. How many groups there are may be unknown yet
  // (UINT32_MAX).
  DistinctValues(uint32_t groupCount, uint32_t highestValue, uint32_t noValue = 0);

  // Some values, each for its group.
  void Add(std::span<const uint32_t> groups, std::span<const uint32_t> values);
  // For each of so many groups. Nobody may be adding any more.
  std::vector<uint64_t> Count(size_t groupCount) const;

 private:
  // With few groups or values there is a bit for each pair; else the pairs lie in the hash table of one of the shards.
  struct Pair {
    uint32_t hash = 0;
    uint32_t number = 0;  // the group + 1
    uint32_t value = 0;
  };
  struct Shard {
    std::mutex mutex;
    HashSlots<Pair> pairs;
    std::vector<uint32_t> groups;  // of the pairs
  };
  static constexpr size_t shardCount = 64;

  bool IsValue(uint32_t value) const { return value != 0 && value <= highestValue && value != noValue; }
  void AddToBits(std::span<const uint32_t> groups, std::span<const uint32_t> values);
  void AddToShards(std::span<const uint32_t> groups, std::span<const uint32_t> values);

  uint32_t highestValue, noValue;
  size_t wordsPerGroup;
  std::vector<std::atomic<uint64_t>> bits;
  std::unique_ptr<Shard[]> shards;
};

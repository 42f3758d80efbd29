#include "engine/tables/distinct_values.h"

#include <algorithm>
#include <bit>

#include "engine/tables/mix.h"

namespace {

constexpr uint64_t mostWords = 8 << 20;  // 64 MB

}  // namespace

DistinctValues::DistinctValues(uint32_t groupCount, uint32_t highestValue, uint32_t noValue)
    : highestValue(highestValue), noValue(noValue), wordsPerGroup(highestValue / 64 + 1) {
  uint64_t words = uint64_t{groupCount} * wordsPerGroup;
  if (words <= mostWords) {
    bits = std::vector<std::atomic<uint64_t>>(words);
  } else {
    shards = std::make_unique<Shard[]>(shardCount);
  }
}

void DistinctValues::Add(std::span<const uint32_t> groups, std::span<const uint32_t> values) {
  shards ? AddToShards(groups, values) : AddToBits(groups, values);
}

void DistinctValues::AddToBits(std::span<const uint32_t> groups, std::span<const uint32_t> values) {
  for (size_t i = 0; i < groups.size(); i++) {
    uint32_t value = IsValue(values[i]) ? values[i] : 0;
    std::atomic<uint64_t>& word = bits[groups[i] * wordsPerGroup + value / 64];
    uint64_t bit = uint64_t{1} << value % 64;
    // Most values were there before, and reading does not take the word from other threads.
    if (!(word.load(std::memory_order_relaxed) & bit)) word.fetch_or(bit, std::memory_order_relaxed);
  }
}

// The pairs are sorted by their shards first, so that each shard is locked once.
void DistinctValues::AddToShards(std::span<const uint32_t> groups, std::span<const uint32_t> values) {
  std::vector<Pair> pairs(groups.size());
  uint32_t ends[shardCount + 1] = {};
  std::vector<uint64_t> hashes(groups.size());
  for (size_t i = 0; i < groups.size(); i++) {
    hashes[i] = Mix(uint64_t{groups[i]} << 32 | values[i]);
    ends[hashes[i] % shardCount + 1]++;
  }
  for (size_t shard = 0; shard < shardCount; shard++) ends[shard + 1] += ends[shard];
  uint32_t next[shardCount];
  std::copy_n(ends, shardCount, next);
  for (size_t i = 0; i < groups.size(); i++) {
    pairs[next[hashes[i] % shardCount]++] = {static_cast<uint32_t>(hashes[i] >> 32), groups[i] + 1, values[i]};
  }
  for (size_t i = 0; i < shardCount; i++) {
    if (ends[i] == ends[i + 1]) continue;
    Shard& shard = shards[i];
    std::lock_guard lock(shard.mutex);
    for (const Pair& pair : std::span(pairs).subspan(ends[i], ends[i + 1] - ends[i])) {
      if (!IsValue(pair.value)) continue;
      auto isSame = [&](const Pair& other) { return other.number == pair.number && other.value == pair.value; };
      if (shard.pairs.Find(pair.hash, isSame)) continue;
      shard.pairs.Add(pair);
      shard.groups.push_back(pair.number - 1);
    }
  }
}

std::vector<uint64_t> DistinctValues::Count(size_t groupCount) const {
  std::vector<uint64_t> counts(groupCount);
  if (!shards) {
    for (size_t i = 0; i < bits.size(); i++) {
      uint64_t word = bits[i].load(std::memory_order_relaxed);
      if (i % wordsPerGroup == 0) word &= ~uint64_t{1};
      counts[i / wordsPerGroup] += std::popcount(word);
    }
    return counts;
  }
  for (size_t i = 0; i < shardCount; i++) {
    for (uint32_t group : shards[i].groups) counts[group]++;
  }
  return counts;
}

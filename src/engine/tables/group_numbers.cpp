/*
 * Numbers keys in the order in which threads first bring them: a thread looks in its own Recent
 * first, without a lock, then in the one shard that the hash of the key picks.
 */
#include "engine/tables/group_numbers.h"

#include "engine/tables/mix.h"

namespace {

constexpr size_t recentKeys = 1 << 14;

}  // namespace

uint32_t GroupNumbers::GetNumber(uint64_t key, Recent& recent) {
  uint64_t hash = Mix(key);
  recent.entries.resize(recentKeys);
  Recent::Entry& known = recent.entries[hash % recentKeys];
  if (known.key == key) return known.number;

  Shard& shard = shards[hash >> 32 & (shardCount - 1)];
  auto slotHash = static_cast<uint32_t>(hash);
  std::lock_guard lock(shard.mutex);
  const Slot* slot = shard.slots.Find(slotHash, [&](const Slot& slot) { return shard.keys[slot.number - 1] == key; });
  known.key = key;
  if (slot) {
    known.number = shard.numbers[slot->number - 1];
  } else {
    // The shard stays locked from the search to the end, so two threads with the same new key
    // cannot both number it.
    known.number = nextNumber++;
    shard.keys.push_back(key);
    shard.numbers.push_back(known.number);
    // Comes after the push, since a slot holds the place + 1.
    shard.slots.Add({slotHash, static_cast<uint32_t>(shard.keys.size())});
  }
  return known.number;
}

std::vector<uint64_t> GroupNumbers::GetKeys() const {
  std::vector<uint64_t> keys(nextNumber);
  for (size_t i = 0; i < shardCount; i++) {
    const Shard& shard = shards[i];
    for (size_t key = 0; key < shard.keys.size(); key++) keys[shard.numbers[key]] = shard.keys[key];
  }
  return keys;
}

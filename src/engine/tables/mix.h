#pragma once

#include <cstdint>

// Spreads a key over all 64 bits, for a table or a shard that takes only some of them.
inline uint64_t Mix(uint64_t key) {
  key ^= key >> 32;
  key *= 0xd6e8feb86659fd93;
  key ^= key >> 32;
  key *= 0xd6e8feb86659fd93;
  return key ^ key >> 32;
}

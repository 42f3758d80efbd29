#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <random>
#include <string_view>

// A fast hash of a text. It depends on secret seeds: nobody can write log lines whose texts all have the same one.

using HashSeeds = std::array<uint64_t, 2>;
inline HashSeeds NewHashSeeds() {
  std::random_device random;
  return {uint64_t{random()} << 32 | random(), uint64_t{random()} << 32 | random()};
}

// What HashText is made of.
namespace text_hash {

// Sixteen bytes at once.
using Block = std::array<uint64_t, 2>;

// The bytes of a text of up to 16, in any order that is always the same.
inline Block LoadUpTo16(const char* p, size_t n) {
  Block block = {};
  if (n >= 8) {
    memcpy(&block[0], p, 8);
    memcpy(&block[1], p + n - 8, 8);
  } else if (n >= 4) {
    memcpy(&block[0], p, 4);
    memcpy(&block[1], p + n - 4, 4);
  } else if (n > 0) {
    block[0] = static_cast<uint8_t>(p[0]) | static_cast<uint64_t>(static_cast<uint8_t>(p[n / 2])) << 8 |
               static_cast<uint64_t>(static_cast<uint8_t>(p[n - 1])) << 16;
  }
  return block;
}

// Of eight bytes at once. What the sums carry into the highest bit of a byte tells where its lower ones are in the
// alphabet.
inline uint64_t UpperCase(uint64_t bytes) {
  constexpr uint64_t each = 0x0101010101010101, highest = each * 0x80;
  const uint64_t lower = bytes & ~highest;
  const uint64_t isFromA = lower + each * (0x80 - 'a'), isBehindZ = lower + each * (0x7f - 'z');
  const uint64_t isLetter = (isFromA ^ isBehindZ) & ~bytes & highest;
  return bytes ^ isLetter >> 2;
}

inline const HashSeeds seedsOfProcess = NewHashSeeds();

}  // namespace text_hash

// Several hashes cost little more than one. `ignoreCase` is for ASCII letters.
template <bool ignoreCase = false, size_t numHashes>
inline std::array<uint64_t, numHashes> HashText64(std::string_view text,
                                                  const std::array<HashSeeds, numHashes>& seeds) {
  using namespace text_hash;
  const char* p = text.data();
  size_t n = text.size();
  std::array<uint64_t, numHashes> hashes;
  for (size_t i = 0; i < numHashes; i++) hashes[i] = seeds[i][0] + n;
  auto add = [&](Block words) {
    if (ignoreCase) words = {UpperCase(words[0]), UpperCase(words[1])};
    __extension__ using Product = unsigned __int128;
    for (size_t i = 0; i < numHashes; i++) {
      Product product = static_cast<Product>(words[0] ^ hashes[i]) * (words[1] ^ seeds[i][1]);
      hashes[i] = static_cast<uint64_t>(product >> 64) ^ static_cast<uint64_t>(product);
    }
  };
  for (; n > 16; n -= 16, p += 16) {
    Block block;
    memcpy(&block, p, 16);
    add(block);
  }
  add(LoadUpTo16(p, n));
  return hashes;
}
// Without seeds the hash is for tables in memory.
template <bool ignoreCase = false>
inline uint32_t HashText(std::string_view text, const HashSeeds& seeds = text_hash::seedsOfProcess) {
  return static_cast<uint32_t>(HashText64<ignoreCase>(text, std::array<HashSeeds, 1>{seeds})[0]);
}

#pragma once

#include <cstdint>
#include <string_view>

#include "fields/database_fields.h"

// The hash functions by which the file nums_by_item is laid out. Stored tables depend on every bit of them.
// `ignoreCase` is for ASCII letters.
uint32_t HashItem(ItemHashFunction function, std::string_view text, bool ignoreCase);

// A fixed sequence of 65,536 random words, which two of the functions use.
constexpr uint32_t RandomWord(uint32_t index) {
  uint64_t word = ((index & 0xFFFF) + 1) * 0x9E3779B97F4A7C15u;
  word = (word ^ (word >> 30)) * 0xBF58476D1CE4E5B9u;
  word = (word ^ (word >> 27)) * 0x94D049BB133111EBu;
  return static_cast<uint32_t>(word >> 32);
}

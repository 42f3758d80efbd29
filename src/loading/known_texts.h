#pragma once

#include <cstdint>
#include <string_view>

#include "engine/items/hash_slots.h"
#include "engine/items/text_hash.h"

// Gives each text that it has not met yet the next number, from 0. It knows a text by 96 bits that depend on secret
// seeds. That two texts in a full table have the same ones is as likely as one in 10^18: the memory fails more often.
class KnownTexts {
 public:
  struct Known {
    uint32_t number;
    bool isNew;
  };
  Known Find(std::string_view text) { return Find(Hash(text)); }

  // The same in two steps. The first one lets the memory fetch the place of the text, which takes longer than all else.
  struct Hashes {
    uint32_t hash;
    uint64_t otherHash;
  };
  Hashes Prefetch(std::string_view text) const {
    const Hashes hashes = Hash(text);
    slots.Prefetch(hashes.hash);
    return hashes;
  }
  Known Find(Hashes hashes) {
    const Entry* entry =
        slots.Find(hashes.hash, [=](const Entry& known) { return known.otherHash == hashes.otherHash; });
    if (entry) return {entry->number - 1, false};
    slots.Add({.hash = hashes.hash, .number = ++count, .otherHash = hashes.otherHash});
    return {count - 1, true};
  }

  // Once there are so many it costs less to begin anew than to go on.
  bool IsFull() const { return count >= mostTexts; }
  void Clear() {
    slots.Clear();
    count = 0;
  }

 private:
  static Hashes Hash(std::string_view text) {
    const auto [first, second] = HashText64(text, seeds);
    // Texts of different lengths may have the same hash with any seeds.
    return {static_cast<uint32_t>(first), second + text.size()};
  }

  static constexpr uint32_t mostTexts = 60'000;
  static inline const std::array<HashSeeds, 2> seeds = {NewHashSeeds(), NewHashSeeds()};
  struct Entry {
    uint32_t hash = 0;
    uint32_t number = 0;  // one more than the text has
    uint64_t otherHash = 0;
  };

  HashSlots<Entry> slots;
  uint32_t count = 0;
};

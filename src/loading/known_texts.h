#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/items/hash_slots.h"
#include "engine/items/text_hash.h"

// Gives each text that it has not met yet the next number, from 0.
class KnownTexts {
 public:
  struct Known {
    uint32_t number;
    bool isNew;
  };
  Known Find(std::string_view text) {
    uint32_t hash = HashText(text);
    const Entry* entry = slots.Find(hash, [&](const Entry& candidate) {
      return std::string_view(texts.data() + candidate.start, candidate.length) == text;
    });
    return entry ? Known{entry->number - 1, false} : Known{Add(text, hash), true};
  }

  // Once there are so many it costs less to begin anew than to go on.
  bool IsFull() const { return count >= mostTexts || texts.size() >= mostBytes; }
  void Clear();

 private:
  static constexpr uint32_t mostTexts = 150'000;
  static constexpr size_t mostBytes = 64 << 20;
  struct Entry {
    uint32_t hash = 0;
    uint32_t number = 0;  // one more than the text has
    uint32_t start = 0;
    uint32_t length = 0;
  };

  uint32_t Add(std::string_view text, uint32_t hash);

  HashSlots<Entry> slots;
  std::vector<char> texts;
  uint32_t count = 0;
};

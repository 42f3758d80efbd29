#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Tells which of many fixed texts occurs in a text, in one pass over it.
class SubstringMatcher {
 public:
  SubstringMatcher() { first.fill(-1); }

  void Add(std::string_view pattern);
  // The number of the pattern that occurs in the text (counted from 0 as they were added), the
  // smallest when several do, or -1.
  int Find(std::string_view text) const;

 private:
  static size_t Slot(char a, char b) { return (static_cast<uint8_t>(a) * 37 + static_cast<uint8_t>(b)) % 4096; }

  struct Pattern {
    std::string text;
    int next;  // another pattern whose first two characters fall into the same slot, or -1
  };
  std::vector<Pattern> patterns;
  std::array<int16_t, 4096> first;  // by the first two characters of a pattern
  int firstShort = -1;              // the first pattern of fewer than two characters
};

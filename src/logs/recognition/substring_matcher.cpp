/*
 * Chains the patterns by their first two characters, so that Find compares at each position just
 * those in one slot.
 */
#include "logs/recognition/substring_matcher.h"

#include <algorithm>

void SubstringMatcher::Add(std::string_view pattern) {
  int number = static_cast<int>(patterns.size());
  if (pattern.size() < 2) {
    patterns.push_back({std::string(pattern), -1});
    if (firstShort < 0) firstShort = number;
    return;
  }
  int16_t& head = first[Slot(pattern[0], pattern[1])];
  patterns.push_back({std::string(pattern), head});
  // The newest pattern heads its chain, so the numbers fall along it; they must fit into 16 bits.
  head = static_cast<int16_t>(number);
}

int SubstringMatcher::Find(std::string_view text) const {
  int best = static_cast<int>(patterns.size());
  for (size_t i = 0; i + 1 < text.size(); i++) {
    for (int p = first[Slot(text[i], text[i + 1])]; p >= 0; p = patterns[p].next) {
      // A hit does not end the search, since a lower number may follow in the chain or further on
      // in the text.
      if (p < best && text.substr(i).starts_with(patterns[p].text)) best = p;
    }
  }
  // One-character patterns are rare enough for a plain search.
  if (firstShort >= 0) {
    for (int p = firstShort; p < best; p++) {
      // An empty pattern occurs in every text, so it matches here.
      if (patterns[p].text.size() < 2 && text.find(patterns[p].text) != text.npos) best = p;
    }
  }
  return best == static_cast<int>(patterns.size()) ? -1 : best;
}

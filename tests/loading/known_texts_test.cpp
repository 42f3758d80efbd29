/*
 * Checks that new texts are numbered from 0 in the order they come, and that a second search finds
 * the same numbers.
 */
#include "loading/known_texts.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

// It tells texts apart by their hashes alone.
TEST(KnownTexts, GivesEachTextANumberOfItsOwn) {
  std::vector<std::string> texts;
  for (int i = 0; i < 50'000; i++) texts.push_back(std::to_string(i));
  // Lengths 0 to 299 with four endings give 1,200 texts, the empty one among them.
  for (int length = 0; length < 300; length++) {
    for (const char* end : {"", "b", "bb", "c"}) texts.push_back(std::string(length, 'a') + end);
  }
  KnownTexts known;
  for (uint32_t i = 0; i < texts.size(); i++) {
    const auto [number, isNew] = known.Find(texts[i]);
    ASSERT_TRUE(isNew && number == i) << texts[i];
  }
  for (uint32_t i = 0; i < texts.size(); i++) ASSERT_EQ(known.Find(texts[i]).number, i);
}

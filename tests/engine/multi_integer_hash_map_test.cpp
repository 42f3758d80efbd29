#include "engine/items/multi_integer_hash_map.h"

#include <gtest/gtest.h>

#include <map>

namespace {

TEST(MultiIntegerHashMap, FindsTheValueOfEachKey) {
  MultiIntegerHashMap map(3);
  std::map<std::vector<int32_t>, uint64_t> expected;
  srandom(1);
  for (uint64_t i = 1; i <= 100'000; i++) {
    // Few values, -1 and 0 among them, and multiples of a large power of two, which poor hashes cannot tell apart.
    std::vector<int32_t> key = {static_cast<int32_t>(random() % 40) - 1, static_cast<int32_t>(random() % 100) << 20, 0};
    EXPECT_EQ(map.FindValue(key.data()) != nullptr, expected.contains(key));
    EXPECT_EQ(map.GetValue(key.data()), expected[key]);
    map.GetValue(key.data()) = expected[key] = i;
  }
  EXPECT_EQ(map.GetNumKeys(), expected.size());
  for (const auto& [key, value] : expected) EXPECT_EQ(*map.FindValue(key.data()), value);
}

}  // namespace

/*
 * Makes 100,000 random changes to an IntegerHashMap and a std::map alike, comparing the changed
 * key after each step and the whole contents at the end.
 */
#include "engine/items/integer_hash_map.h"

#include <gtest/gtest.h>

#include <map>

namespace {

// Against a map of the standard library. Many keys differ in their high bits only.
TEST(IntegerHashMap, KeepsWhatIsSetAndNotRemoved) {
  IntegerHashMap<uint64_t> map;
  std::map<uint32_t, uint64_t> expected;
  srandom(1);
  for (uint64_t i = 0; i < 100'000; i++) {
    uint32_t key = static_cast<uint32_t>(random() % 1000) << (i % 2 ? 16 : 0);
    if (random() % 3) {
      map.SetValue(key, expected[key] = i);
    } else if (expected.erase(key)) {
      map.Remove(key);
    }
    const uint64_t* value = map.FindValue(key);
    ASSERT_EQ(value ? *value : 0, expected.contains(key) ? expected[key] : 0);
  }
  ASSERT_EQ(map.GetNumRecords(), expected.size());
  auto next = expected.begin();
  // The sorted records must come in ascending order of their keys, as a std::map gives them, so
  // both can be walked side by side.
  for (const auto& [key, value] : map.GetSortedRecords()) {
    EXPECT_EQ(key, next->first);
    EXPECT_EQ(value, next++->second);
  }
}

}  // namespace

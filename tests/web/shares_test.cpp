/*
 * Checks that one address can take at most half of what the others leave, and that refusals change
 * nothing held.
 */
#include "web/shares.h"

#include <gtest/gtest.h>

TEST(Shares, LeaveHalfToOtherNetworks) {
  constexpr uint64_t mb = 1 << 20;
  Shares memory(64 * mb);
  uint64_t greedy[100] = {}, other = 0;
  for (uint64_t& held : greedy) memory.Change("10.0.0.1", held, mb);
  EXPECT_EQ(memory.Taken(), 32 * mb);
  // The first address holds 32 of 64 MB, so the second may have (64 - 32) / 2 = 16; a 17th is
  // refused.
  EXPECT_TRUE(memory.Change("10.0.0.2", other, 16 * mb));
  EXPECT_FALSE(memory.Change("10.0.0.2", other, 17 * mb));
  EXPECT_EQ(other, 16 * mb);
  for (uint64_t& held : greedy) memory.Change("10.0.0.1", held, 0);
  EXPECT_TRUE(memory.Change("10.0.0.2", other, 32 * mb));
  EXPECT_TRUE(memory.Change("10.0.0.2", other, 0));
  EXPECT_EQ(memory.Taken(), 0u);
}

/*
 * Checks how a total of 64 MB is shared among client addresses. Change moves the amount that a
 * caller holds to a new value, or refuses and leaves it alone, and giving back means changing to
 * 0.
 */
#include "web/connection.h"

#include <gtest/gtest.h>

TEST(ClientLimits, LeaveHalfToOtherNetworks) {
  constexpr uint64_t mb = 1 << 20;
  ClientLimits limits{.most = 64 * mb};
  uint64_t greedy[100] = {}, small = 0, other = 0;
  for (uint64_t& held : greedy) limits.Change("10.0.0.1", held, mb);
  EXPECT_LE(limits.taken, 32 * mb);
  EXPECT_TRUE(limits.Change("10.0.0.1", small, 8'000)) << "an ordinary request always finds room";
  EXPECT_TRUE(limits.Change("10.0.0.2", other, 20 * mb));
  // The amount held stays at 20 MB after this refusal; the same request succeeds once the first
  // address has released its share.
  EXPECT_FALSE(limits.Change("10.0.0.2", other, 40 * mb));
  EXPECT_EQ(other, 20 * mb);
  for (uint64_t& held : greedy) limits.Change("10.0.0.1", held, 0);
  EXPECT_TRUE(limits.Change("10.0.0.2", other, 40 * mb));
  limits.Change("10.0.0.2", other, 0);
  EXPECT_EQ(limits.taken, 0u);
  EXPECT_TRUE(limits.takenByNetwork.empty());
}

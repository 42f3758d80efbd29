#include "web/sign_in_guard.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

TEST(FailedSignIns, MakeTheNextOnesWaitLongerAndLonger) {
  FailedSignIns failures;
  FailedSignIns::Clock::time_point now{};
  const auto fail = [&] {
    failures.Note("10.0.0.1 admin", false, now);
    return failures.GetWait("10.0.0.1 admin", now);
  };
  for (int wait : {0, 0, 0, 0, 2, 4, 8, 16, 32, 60, 60}) EXPECT_EQ(fail(), wait);
  EXPECT_EQ(failures.GetWait("10.0.0.2 admin", now), 0) << "the owner, elsewhere, is not kept out";
  EXPECT_EQ(failures.GetWait("10.0.0.1 admin", now + 59500ms), 1);
  EXPECT_EQ(failures.GetWait("10.0.0.1 admin", now + 60s), 0);
  now += 60s;
  EXPECT_EQ(fail(), 60);
  failures.Note("10.0.0.1 admin", true, now);
  EXPECT_EQ(fail(), 0);
}

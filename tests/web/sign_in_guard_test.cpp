/*
 * Checks how failed sign-ins delay later ones, by address and name as well as by address alone,
 * and how guards and browser marks treat known users. The clock is a plain field that the tests
 * move forward, so no test has to wait. The failures add up in one object per test, which makes
 * the order of the calls matter.
 */
#include "web/sign_in_guard.h"

#include <gtest/gtest.h>

#include <string>

#include "support/test_context.h"

using namespace std::chrono_literals;

class FailedSignInsTest : public testing::Test {
 protected:
  // Notes a failure and returns the seconds to wait right after it, at the same moment.
  int Fail(const std::string& address, const std::string& name) {
    failures.Note(address, name, false, now);
    return failures.GetWait(address, name, false, now);
  }

  FailedSignIns failures;
  FailedSignIns::Clock::time_point now{};
};

TEST_F(FailedSignInsTest, MakeTheNextOnesWaitLongerAndLonger) {
  // Four failures are free. The fifth costs 2 seconds, and each further one doubles that up to a
  // ceiling of 60, which replaces 64.
  for (int wait : {0, 0, 0, 0, 2, 4, 8, 16, 32, 60, 60}) EXPECT_EQ(Fail("10.0.0.1", "admin"), wait);
  EXPECT_EQ(failures.GetWait("10.0.0.2", "admin", false, now), 0) << "the owner, elsewhere, is not kept out";
  // Half a second remains and is rounded up to 1, so that a wait of 0 means it is really over.
  EXPECT_EQ(failures.GetWait("10.0.0.1", "admin", false, now + 59500ms), 1);
  EXPECT_EQ(failures.GetWait("10.0.0.1", "admin", false, now + 60s), 0);
  now += 60s;
  // Sitting out the wait does not clear the count; only the successful sign-in below does.
  EXPECT_EQ(Fail("10.0.0.1", "admin"), 60);
  failures.Note("10.0.0.1", "admin", true, now);
  EXPECT_EQ(Fail("10.0.0.1", "admin"), 0);
}

TEST_F(FailedSignInsTest, CountForAnAddressWithWhateverNames) {
  // Each name fails just once, so only the count for the address grows: 49 failures are free and
  // the 50th brings a wait, even for a name not tried before.
  for (int i = 1; i < 50; i++) EXPECT_EQ(Fail("10.0.0.1", "nobody" + std::to_string(i)), 0);
  failures.Note("10.0.0.1", "guest", true, now);  // who has a name of his own may not guess those of others
  EXPECT_EQ(Fail("10.0.0.1", "nobody50"), 2);
  EXPECT_EQ(failures.GetWait("10.0.0.1", "admin", false, now), 2);
  EXPECT_EQ(failures.GetWait("10.0.0.1", "admin", true, now), 0) << "he has signed in there before";
  EXPECT_EQ(failures.GetWait("10.0.0.2", "admin", false, now), 0);
  // The pause lets the earlier failures fade. After it, a hundred failures at one a minute never
  // add up to a wait.
  now += 30min;  // an office with a typing error each minute goes on
  for (int i = 0; i < 100; i++, now += 1min) EXPECT_EQ(Fail("10.0.0.1", "colleague" + std::to_string(i)), 0);
}

class SlowSignInGuardTest : public testing::Test, protected TestContext {};

TEST_F(SlowSignInGuardTest, KeepsOnlyTheAddressWaitingThatGuesses) {
  // All four guards live until the end of the test, so the first is still busy when the next one
  // from its address begins and is told to wait.
  SlowSignInGuard guess("10.0.0.1"), next("10.0.0.1"), other("10.0.0.2"), owner("10.0.0.1");
  EXPECT_EQ(guess.Begin("admin", false), 0);
  EXPECT_EQ(other.Begin("admin", false), 0);
  EXPECT_EQ(next.Begin("admin", false), 2);

  EXPECT_FALSE(HasSignedInFrom("10.0.0.1", "admin"));
  NoteSignInFrom("10.0.0.1", "admin");
  EXPECT_FALSE(HasSignedInFrom("10.0.0.2", "admin"));
  EXPECT_EQ(owner.Begin("admin", HasSignedInFrom("10.0.0.1", "admin")), 0);
}

TEST_F(SlowSignInGuardTest, KnowsOnlyMarksOfItsOwnInstallation) {
  const std::string mark = MakeBrowserMark("anna");
  EXPECT_TRUE(IsBrowserMark(mark));
  // An empty mark, one that lacks its first character and one of the right length but other
  // content.
  for (const std::string& other : {std::string(), mark.substr(1), std::string(mark.size(), '0')}) {
    EXPECT_FALSE(IsBrowserMark(other)) << other;
  }
  // The mark that was accepted above now fails, so the key file is consulted at each check. Damage
  // there must give false, not an exception.
  installation.Write("EncryptionKey", "damaged");
  EXPECT_FALSE(IsBrowserMark(mark)) << "an error would end the web server";
}

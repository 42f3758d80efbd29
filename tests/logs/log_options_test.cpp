/*
 * Prepares the log options from a profile, then changes the profile and prepares them again, to
 * check defaults, conversion to numbers and truth values, and the refusal of a bad value.
 */
#include "logs/entries/log_options.h"

#include <gtest/gtest.h>

#include "base/errors.h"
#include "support/test_context.h"
#include "support/test_profile.h"

TEST(LogOptions, FollowTheProfile) {
  TestContext test;
  RunContext& ctx = test.ctx;
  Profile& profile =
      SetUpTestProfile(ctx, {{"log.processing.default_log_date_year", "2019"}, {"log.processing.date_offset", "5"}});
  const LogOptions& options = profile.Prepared<LogOptions>();
  // Missing options have their defaults.
  EXPECT_TRUE(options.format.treatApostrophesAsQuotes);
  EXPECT_TRUE(options.format.discardExpiredEntries);
  EXPECT_FALSE(options.format.treatBracketsAsQuotes);
  EXPECT_EQ(options.processing.defaultLogDateYear, "2019");

  SetNodeString(test.state.profile, "log.processing.date_offset", "7");
  SetNodeString(test.state.profile, "log.format.treat_apostrophes_as_quotes", "false");
  // The result is not needed: options still refers to the object of the first call, which has to
  // be brought up to date in place.
  profile.Prepared<LogOptions>();
  EXPECT_EQ(options.processing.dateOffset, 7);
  EXPECT_FALSE(options.format.treatApostrophesAsQuotes);

  SetNodeString(test.state.profile, "log.format.date_format", "no such format");
  EXPECT_THROW(profile.Prepared<LogOptions>(), Error);
}

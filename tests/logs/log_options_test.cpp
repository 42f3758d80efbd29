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
  const LogOptions& options = profile.Prepared<LogOptions>(ctx);
  // Missing options have their defaults.
  EXPECT_TRUE(options.format.treatApostrophesAsQuotes);
  EXPECT_TRUE(options.format.discardExpiredEntries);
  EXPECT_FALSE(options.format.treatBracketsAsQuotes);
  EXPECT_EQ(options.processing.defaultLogDateYear.year, 2019);

  SetNodeString(ctx, test.state.profile, "log.processing.date_offset", "7");
  SetNodeString(ctx, test.state.profile, "log.format.treat_apostrophes_as_quotes", "false");
  profile.Prepared<LogOptions>(ctx);
  EXPECT_EQ(options.processing.dateOffset, 7);
  EXPECT_FALSE(options.format.treatApostrophesAsQuotes);

  SetNodeString(ctx, test.state.profile, "log.format.date_format", "no such format");
  EXPECT_THROW(profile.Prepared<LogOptions>(ctx), Error);
}

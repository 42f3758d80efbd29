/*
 * Checks that the option getters answer from the profile as it is at the time of the call: missing
 * nodes yield defaults, and a node changed after an earlier call shows in the next answer.
 */
#include "logparse/entries/log_options.h"

#include <gtest/gtest.h>

#include "support/test_context.h"
#include "support/test_profile.h"

TEST(LogOptions, FollowTheProfile) {
  TestContext test;
  RunContext& ctx = test.ctx;
  SetUpTestProfile(ctx, {{"log.processing.default_log_date_year", "2019"}, {"log.processing.date_offset", "5"}});
  // Missing options have their defaults.
  EXPECT_TRUE(GetLogFormatOptions(ctx).treatApostrophesAsQuotes);
  EXPECT_TRUE(GetLogFormatOptions(ctx).discardExpiredEntries);
  EXPECT_FALSE(GetLogFormatOptions(ctx).treatBracketsAsQuotes);
  EXPECT_EQ(GetLogProcessingOptions(ctx).defaultLogDateYear.year, 2019);

  // Both groups were read above, so answers kept from then would still be 5 and true.
  SetNodeString(ctx, test.state.profile, "log.processing.date_offset", "7");
  SetNodeString(ctx, test.state.profile, "log.format.treat_apostrophes_as_quotes", "false");
  EXPECT_EQ(GetLogProcessingOptions(ctx).dateOffset, 7);
  EXPECT_FALSE(GetLogFormatOptions(ctx).treatApostrophesAsQuotes);

  SetNodeString(ctx, test.state.profile, "log.format.date_format", "no such format");
  EXPECT_THROW(LoadLogProcessingOptions(ctx), sstring);
}

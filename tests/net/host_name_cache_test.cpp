#include "net/host_name_cache.h"

#include <gtest/gtest.h>

#include "config/display_format.h"
#include "support/test_context.h"
#include "support/test_profile.h"

TEST(HostNameCache, ReportsShowTheNamesThatAProfileAsksFor) {
  TestContext test;
  Profile& asking = SetUpTestProfile(test.ctx, {{"network.look_up_ip_numbers", "true"}});
  StoreCachedHostName(asking, "10.0.0.1", "printer.example.com");
  EXPECT_EQ(FormatByDisplayType(test.ctx, "10.0.0.1", "hostname"), "printer.example.com");
  EXPECT_EQ(FormatByDisplayType(test.ctx, "10.0.0.2", "hostname"), "10.0.0.2");
  EXPECT_EQ(FormatByDisplayType(test.ctx, "10.0.0.1.example", "hostname"), "10.0.0.1.example");
  SetUpTestProfile(test.ctx, {{"network.look_up_ip_numbers", "false"}});
  EXPECT_EQ(FormatByDisplayType(test.ctx, "10.0.0.1", "hostname"), "10.0.0.1");
}

TEST(HostNameCache, LaterRunsKnowTheNames) {
  TestContext test;
  RunContext& ctx = test.ctx;
  Profile& profile = SetUpTestProfile(ctx, {{"network.ip_numbers_cache_file", "names"}});
  StoreCachedHostName(profile, "10.0.0.1", "a.example");
  StoreCachedHostName(profile, "10.0.0.2", "10.0.0.2");
  StoreCachedHostName(profile, "10.0.0.3", "10.0.0.3", false);
  SaveCachedHostNames(profile);

  std::ofstream(test.installation + "names", std::ios::app)
      << "\n10.0.0.4\n10.0.0.5 \nname b\n10.0.0.6 a b\n10.0.0.7 last";
  ctx.State<HostNameState>().names.reset();
  auto name = [&](const char* address) {
    const sstring* known = LookUpCachedHostName(profile, address);
    return known ? known->c_str() : "";
  };
  EXPECT_STREQ(name("10.0.0.1"), "a.example");
  EXPECT_STREQ(name("10.0.0.2"), "10.0.0.2");
  EXPECT_STREQ(name("10.0.0.7"), "last");
  for (const char* address : {"10.0.0.3", "10.0.0.4", "10.0.0.5", "10.0.0.6", "0.0.0.0"})
    EXPECT_STREQ(name(address), "");
}

/*
 * Checks that a cached host name replaces an address in a report only while the current profile
 * asks for names.
 */
#include "logsource/host_name_cache.h"

#include <gtest/gtest.h>

#include "config/display_format.h"
#include "support/test_context.h"
#include "support/test_profile.h"

TEST(HostNameCache, ReportsShowTheNamesThatAProfileAsksFor) {
  TestContext test;
  StoreCachedHostName(test.ctx, "10.0.0.1", "printer.example.com");
  SetUpTestProfile(test.ctx, {{"network.look_up_ip_numbers", "true"}});
  EXPECT_EQ(FormatByDisplayType(test.ctx, "10.0.0.1", "hostname"), "printer.example.com");
  EXPECT_EQ(FormatByDisplayType(test.ctx, "10.0.0.2", "hostname"), "10.0.0.2");
  // Only a whole address is replaced; a text that begins with one stays as it is.
  EXPECT_EQ(FormatByDisplayType(test.ctx, "10.0.0.1.example", "hostname"), "10.0.0.1.example");
  SetUpTestProfile(test.ctx, {{"network.look_up_ip_numbers", "false"}});
  EXPECT_EQ(FormatByDisplayType(test.ctx, "10.0.0.1", "hostname"), "10.0.0.1");
}

/*
 * Checks which domain a cookie gets and that a cookie's value cannot break out of its header line.
 * The domain comes from the preference if set, else from the forwarded host, else from the host of
 * the request.
 */
#include "web/cookies.h"

#include <gtest/gtest.h>

#include "config/node_access.h"
#include "support/test_context.h"
#include "web/web_state.h"

class CookiesTest : public testing::Test, protected TestContext {
 protected:
  WebState& web = ctx.State<WebState>();
};

TEST_F(CookiesTest, BelongToTheHostOfTheRequest) {
  // The port is cut off. A name without a dot, a numeric address, an empty host or one with a line
  // break gives an empty domain.
  const std::pair<const char*, const char*> hosts[] = {
      {"stats.example.com:8988", "stats.example.com"},
      {"localhost:8988", ""},
      {"127.0.0.1:8988", ""},
      {"[::1]:8988", ""},
      {"a.example\r\nX: y", ""},
      {"", ""},
  };
  for (const auto& [host, domain] : hosts) {
    web.requestHost = host;
    EXPECT_EQ(GetCookieDomain(ctx), domain) << host;
  }
  web.forwardedHost = "proxy.example.com";
  EXPECT_EQ(GetCookieDomain(ctx), "proxy.example.com");
  SetNodeString(ctx, state.preferences, "server.cookie_domain", ".example.com");
  EXPECT_EQ(GetCookieDomain(ctx), ".example.com");
}

TEST_F(CookiesTest, CannotAddOtherHeaders) {
  web.requestHost = "localhost";
  BuildSetCookieHeader(ctx, "id", "1", "/", nullptr);
  EXPECT_EQ(web.extraResponseHeaders, "Set-Cookie: id=1; path=/; HttpOnly; SameSite=Lax\r\n");
  // A line break in the value would start a header of its own, so it throws before anything is
  // sent.
  EXPECT_THROW(BuildSetCookieHeader(ctx, "id", "1\r\nLocation: x", "/", nullptr), sstring);
}

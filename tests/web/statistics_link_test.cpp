/*
 * Checks the link to the running statistics under three setups: the server's own address, a
 * request made through a proxy, and an address given in the profile. Each setup builds on the
 * state that the one before has left.
 */
#include "web/statistics_link.h"

#include <gtest/gtest.h>

#include "foundation/system_facts.h"
#include "support/test_context.h"
#include "support/test_profile.h"
#include "web/web_state.h"

TEST(StatisticsLink, LeadsToTheServerThatAnswers) {
  TestContext test;
  WebState& web = test.ctx.State<WebState>();
  // Keeps the slash in front of the program's name, so it can be appended to a host directly.
  const sstring program = GetExecutablePathname().substr(GetExecutablePathname().rfind('/'));
  // The ampersand must be escaped in the attribute and in the visible text alike.
  const auto expectURL = [&](const std::string& url) {
    EXPECT_EQ(BuildRunningStatisticsLink(test.ctx, "?p=a&b"),
              "<a href=\"" + url + "?p=a&amp;b\">" + url + "?p=a&amp;b</a>");
  };
  web.serverHostAddress = "10.0.0.1";
  web.webServerPort = 80;
  expectURL("http://10.0.0.1" + std::string(program.c_str()));
  web.requestPath = "http://proxied.example.com/<x>";
  // Port 80 was left out above as the default of HTTP; any other is appended to the host, and the
  // request's own path is dropped.
  web.webServerPort = 8988;
  expectURL("http://proxied.example.com:8988" + std::string(program.c_str()));

  SetUpTestProfile(test.ctx,
                   {{"running_statistics_url", "https://stats.example.com/"}, {"server.cgi_directory", "/cgi-bin/"}});
  processSwitches.cgiMode = true;
  // The slashes at the ends of both settings and before the program's name merge into single ones.
  expectURL("https://stats.example.com/cgi-bin" + std::string(program.c_str()));
  processSwitches.cgiMode = false;
}

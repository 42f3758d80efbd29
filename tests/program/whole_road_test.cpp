#include <gmock/gmock.h>
#include <signal.h>

#include <cstdio>
#include <filesystem>
#include <regex>
#include <string>
#include <vector>

#include "paths.h"
#include "program/program_test.h"
#include "program/running_server.h"

using testing::HasSubstr;

namespace {

class WholeRoadTest : public ProgramTest {
 protected:
  // Takes the steps in a real browser: see browser.mjs. Returns what they print.
  std::string Walk(const std::vector<std::string>& steps) {
    std::string command = "node " KORVANE_SOURCE "/tests/program/browser.mjs";
    for (const std::string& step : steps) command += " '" + step + "'";
    FILE* const browser = popen((command + " 2>&1").c_str(), "r");
    std::string output;
    char buffer[4096];
    while (const size_t size = fread(buffer, 1, sizeof buffer, browser)) output.append(buffer, size);
    EXPECT_EQ(pclose(browser), 0) << output;
    return output;
  }
};

// The first minutes with Korvane, from the script "run" on.
TEST_F(WholeRoadTest, LeadsFromTheFirstStartToReports) {
  if (std::string(KORVANE_INSTALLATION) != KORVANE_SOURCE "/build/korvane") GTEST_SKIP() << "It runs the usual build.";
  RunningServer server(logAnalysisInfo, {}, {KORVANE_SOURCE "/run"});
  ASSERT_NE(server.port, 0) << server.Output();
  const std::string code = ReadFile("SetupCode");
  EXPECT_THAT(server.Output(), HasSubstr(code));

  // clang-format off
  const std::string output = Walk({
      // Becomes the administrator, and signs in with the new password.
      "http://127.0.0.1:" + std::to_string(server.port) + "/",
      "fill", "[name=code]", code,
      "fill", "[name=password1]", "a b+c% long",
      "fill", "[name=password2]", "a b+c% long",
      "choose", "Create the administrator",
      "expect", "web_shop",
      "choose", "Sign out",
      "fill", "[name=cgionly_authusername]", "admin",
      "fill", "[name=cgionly_authpassword]", "a b+c% long",
      "choose", "Sign in",
      // Makes a profile of a log, and is led to its reports when they are built.
      "choose", "New profile",
      "fill", "[name=path]", logAnalysisInfo + "web_shop.log",
      "choose", "Look",
      "expect", "Apache or nginx, combined",
      "fill", "[name=profile_name]", "My shop",
      "choose", "Create and build",
      "expect", "Search phrases",
      // Goes into a directory, filters it, and changes the dates.
      "choose", "Pages",
      "choose", "/shop/",
      "expect", "All of /shop/",
      "text", "tfoot td:nth-child(3)",
      "choose", "Add a filter",
      "fill", "#filter select", "web_browser",
      "fill", "#filter input:not([type=hidden])", "Firefox",
      "choose", "Add",
      "expect", "Firefox",
      "text", "tfoot td:nth-child(3)",
      "click", "[popovertarget=dates]",
      "choose", "Last 7 days",
      "text", "tfoot td:nth-child(3)",
      "save", ".title a[href*=csv]",
      "choose", "Sign out",
      "expect", "Password",
  });
  // clang-format on
  // Each step leaves fewer hits, and the last ones are in the file.
  std::smatch found;
  ASSERT_TRUE(std::regex_match(output, found,
                               std::regex("([0-9,]+)\n([0-9,]+)\n([0-9,]+)\n"
                                          "Page,Hits,Page views,Visitors,Bytes\n/shop/[^]*")))
      << output;
  const auto number = [&](int part) { return std::stoi(std::regex_replace(found.str(part), std::regex(","), "")); };
  EXPECT_GT(number(1), number(2));
  EXPECT_GT(number(2), number(3));
  EXPECT_GT(number(3), 0);
  EXPECT_EQ(server.End(SIGINT), 0);
}

// The next entry is written when somebody looks at the report, and the log ends when he has seen it.
TEST_F(WholeRoadTest, AnOpenReportShowsNewerEntries) {
  const std::string line = "192.0.2.1 - - [05/Mar/2024:04:05:06 +0000] \"GET /PAGE HTTP/1.1\" 200 9 \"-\" \"x\"\n";
  WriteFile("live.log", line);
  Output({"-a", "new_profile", "-name", "live", "-log", logAnalysisInfo + "live.log"});
  Output({"-p", "live", "-a", "build_database"});
  WriteFile("follow", "cd " + logAnalysisInfo +
                          "\nawait() { while [ -e follow ] && ! grep -q \"$1\" $2; do sleep 0.1; done; }\n" +
                          "await 'GET /?dp=report&p=live' WebServerAccessLog\nsed s/PAGE/newer/ " + logAnalysisInfo +
                          "live.log\nawait . seen\n");
  WriteFile("profiles/live.cfga",
            "live = { log.source.0 = { type = \"command\" command = \"sh " + logAnalysisInfo + "follow\" } }");
  std::filesystem::copy(KORVANE_INSTALLATION "/LogAnalysisInfo/Fonts", logAnalysisInfo + "Fonts");
  RunningServer server(logAnalysisInfo);
  Browser browser(server.port);
  browser.SetUp(ReadFile("SetupCode"));
  browser.Get("/");
  EXPECT_EQ(browser.Post("/?dp=progress&p=live", "update=live").status, 303);
  const std::string address = "http://127.0.0.1:" + std::to_string(server.port);
  Walk({address, "fill", "[name=cgionly_authusername]", "admin", "fill", "[name=cgionly_authpassword]", "top-secret",
        "choose", "Sign in", address + "/?dp=report&p=live", "expect", "/PAGE", "expect", "/newer"});
  WriteFile("seen", "yes");
}

}  // namespace

#include "logs/recognition/spiders.h"

#include <gtest/gtest.h>

#include "support/shipped_data.h"
#include "support/test_context.h"

TEST(Spiders, TheShippedListTellsRobotsFromBrowsers) {
  TestContext test;
  AddShippedData(test.ctx, "default/spiders");
  const std::string webKit = "AppleWebKit/537.36 (KHTML, like Gecko) ";
  for (const auto& [agent, label] : std::vector<std::pair<std::string, const char*>>{
           {"Feedfetcher-Google; (+http://www.google.com/feedfetcher.html; 5 subscribers)", "Feedfetcher-Google"},
           {"Mozilla/5.0 " + webKit + "(compatible; ClaudeBot/1.0; +claudebot@example.com)", "ClaudeBot"},
           {"FeedBurner/1.0 (http://www.FeedBurner.com)", "FeedBurner"},
           {"Mozilla/5.0 (compatible; Ezooms/1.0; help@moz.com)", "Ezooms"},
           {"Mozilla/5.0 (Windows NT 6.1; rv:6.0) Gecko/20110814 Firefox/6.0 Google favicon", "Google Favicon"},
           {"Wget/1.21.3", "Wget"},
           {"curl/7.88.1", "curl"},
           {"python-requests/2.31.0", "python-requests"},
           {"SomeNewBot/1.0", "Other spider"},
           {"Link checker (https://checker.example.com)", "Other spider"},
           {"Mozilla/5.0 (X11; Linux x86_64; rv:121.0) Gecko/20100101 Firefox/121.0", ""},
           {"Mozilla/5.0 (Windows NT 10.0; Win64; x64) " + webKit + "Chrome/120.0.0.0 Safari/537.36 Edg/120.0.0.0", ""},
           {"Mozilla/5.0 (Windows NT 10.0; Win64; x64) " + webKit + "Chrome/120.0.0.0 Safari/537.36 OPR/106.0.0.0", ""},
           {"Mozilla/5.0 (iPhone; CPU iPhone OS 17_2 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) "
            "Version/17.2 Mobile/15E148 Safari/604.1",
            ""},
           {"Mozilla/5.0 (Linux; Android 13; SM-S918B) " + webKit + "SamsungBrowser/23.0 Chrome/115.0.0.0 Mobile", ""},
           {"Mozilla/5.0 (Linux; Android 15; CPH2557 Build/AP3A.240617.008; wv) " + webKit + "Chrome/142.0.0.0 Mobile",
            ""},
           {"Mozilla/5.0 (Linux; Android 4.4; ViewSonic V500) " + webKit + "SogouMobileBrowser/5.30", ""},
           {"Mozilla/5.0 (Linux; Android 9; KFMAWI) " + webKit + "Silk/108.4.6 like Chrome/108.0.5359.220", ""},
       }) {
    const char* found = DetectSpider(test.ctx, agent);
    EXPECT_STREQ(found ? found : "", label) << agent;
  }
}

/*
 * Checks DetectSpider() with the list of spiders that is shipped, so a change of that list can
 * break this test without any change of code. Each row pairs a user agent with the label due for
 * it, and an empty label stands for a browser, where no spider may be found. The list is loaded
 * into the context once, before the rows are tried one after another.
 */
#include "logs/recognition/spiders.h"

#include <gtest/gtest.h>

#include "support/shipped_data.h"
#include "support/test_context.h"

TEST(Spiders, TheShippedListTellsRobotsFromBrowsers) {
  TestContext test;
  AddShippedData(test.ctx, "default/spiders");
  // A std::string, so that + can join it to the literals around it.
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
           {"Java/17.0.1", "Java"},
           {"Java/21.0.2", "Java"},
           {"PHP/8.2.1", "PHP"},
           {"GuzzleHttp/7", "Guzzle"},
           {"python-urllib3/2.2.1", "urllib3"},
           {"undici", "undici"},
           {"Dart/3.5 (dart:io)", "Dart"},
           {"Faraday v2.9.0", "Faraday"},
           {"Mozilla/5.0 (Windows NT; Windows NT 10.0; en-US) WindowsPowerShell/5.1.1904", "PowerShell"},
           {"PostmanRuntime/7.43.0", "Postman"},
           {"Prometheus/2.53.0", "Prometheus"},
           {"Dalvik/2.1.0 (Linux; U; Android 14; SM-S918B Build/UP1A.231005.007)", "Android app"},
           {"Shop/512 CFNetwork/1498.700.2 Darwin/23.6.0", "Apple app"},
           {"ViberUrlDownloader/1.0", "Viber"},
           {"Blackboard Safeassign", "Blackboard SafeAssign"},
           {"Mozilla/5.0 (compatible; Freespoke/2.0; +https://crawler.freespoke.com)", "Freespoke"},
           {"Mozilla/5.0 (Windows) mirall/3.13.2stable-Win64 (Nextcloud, windows-10.0.19045)", "Nextcloud"},
           {"Mozilla/5.0 (Android) Nextcloud-android/3.30.4", "Nextcloud"},
           {"AlwaysOn", "Azure health check"},
           {"Mozilla/5.0 (compatible; CloudFlare-AlwaysOnline/1.0)", "CloudFlare-AlwaysOnline"},
           {"HealthCheck/1.0", "Azure health check"},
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
           // Apps that show pages, and a server that says nothing of the browser
           {"Mozilla/5.0 (Linux; Android 16; Pixel 10; wv) " + webKit + "Mobile Safari/537.36 MetaIAB Facebook", ""},
           {"Amazon CloudFront", ""},
           {"Mozilla/5.0 (Windows NT 10.0; Win64; x64) " + webKit + "Safari/537.36 Viber/22.6.0.2", ""},
           {"Mozilla/5.0 (Linux; Android 14; K) " + webKit + "Mobile Safari/537.36 Blackboard/6.9", ""},
           {"Mozilla/5.0 (Linux; Android 14; K) " + webKit + "Mobile Safari/537.36 Freespoke/2.0.0", ""},
           {"Mozilla/5.0 (Linux; Android 4.4; ViewSonic V500) " + webKit + "SogouMobileBrowser/5.30", ""},
           {"Mozilla/5.0 (Linux; Android 9; KFMAWI) " + webKit + "Silk/108.4.6 like Chrome/108.0.5359.220", ""},
       }) {
    // No match comes back as null, which is turned into "" because EXPECT_STREQ tells null from an
    // empty string; the agent names the row that failed.
    const char* found = DetectSpider(test.ctx, agent);
    EXPECT_STREQ(found ? found : "", label) << agent;
  }
}

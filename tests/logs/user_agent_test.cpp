/*
 * Checks how ParseUserAgent() splits a user agent into browser, version, operating system and
 * spider. The fixture puts a single spider into the configuration, which the texts of the big
 * table avoid and the robot test uses. The table compares exact texts, including the placeholders
 * in parentheses for what is unknown, so it pins down which of several competing names wins. The
 * last test looks at a second form of the system's name, which is made for fields with levels.
 */
#include "logs/recognition/user_agent.h"

#include <gtest/gtest.h>

#include "logs/item_texts.h"

namespace {

class UserAgentTest : public testing::Test, protected ItemTextsContext {
 protected:
  UserAgentTest() {
    SetNodeString(state.root, "spiders.googlebot.label", "Googlebot");
    SetNodeString(state.root, "spiders.googlebot.substring", "Googlebot");
  }
};

TEST_F(UserAgentTest, BrowserVersionAndSystem) {
  // An unknown version is also written "(unknown_browser)", as for "Wget". "(unspecified_browser)"
  // and "(unspecified_os)" are due for an empty agent or "-", while a text that says nothing
  // useful, such as "something else", is unknown.
  struct Case {
    const char* agent;
    const char* browser;
    const char* version;
    const char* system;
  };
  // The more special name wins: "Edg/120.0.2210.91" makes Edge although Chrome and Safari are
  // named before it, and "SamsungBrowser/23.0" beats the Chrome after it. The version may come
  // from elsewhere: Safari takes 17.4 from "Version/17.4" and not 604.1, but 417.9.3 from its own
  // name where there is no "Version/"; Trident with "rv:11.0" gives Internet Explorer 11.0. Gecko
  // alone is reported as Gecko 5.0, with "rv:1.4" as Mozilla 1.4. The blank at the end of
  // "iPhone/17_4 " is part of the expected text.
  const Case cases[] = {
      {"Mozilla/4.0 (compatible; MSIE 6.0; Windows NT 5.1)", "Internet Explorer", "6.0", "Windows XP"},
      {"Mozilla/5.0 (Windows; U; Windows NT 5.1; en-US; rv:1.8.1) Gecko/20061010 Firefox/2.0", "Firefox", "2.0",
       "Windows XP"},
      {"Mozilla/4.0 (compatible; MSIE 6.0; Windows NT 5.1) Opera 8.5", "Opera", "4.0", "Windows XP"},
      {"Mozilla/4.0 (compatible; MSIE 6.0; Windows NT 5.1) Opera 8.5 [en]", "Opera", "8.5", "Windows XP"},
      {"Mozilla/5.0 (X11; U; Linux i686) Gecko/20030701", "Gecko", "5.0", "Linux"},
      {"Mozilla/5.0 (X11; U; Linux i686; rv:1.4) Gecko/20030701", "Mozilla", "1.4", "Linux"},
      {"Mozilla/5.0 Galeon/1.2.5 (X11; Linux i686; U;) Gecko/20020606", "Galeon", "1.2.5", "Linux"},
      {"Mozilla/5.0 (Macintosh; U; PPC Mac OS X; en) AppleWebKit/418 (KHTML, like Gecko) Safari/417.9.3", "Safari",
       "417.9.3", "Mac OS X"},
      {"Mozilla/4.0 (Windows NT 4.0)", "Netscape Navigator", "4.0", "Windows NT 4.0"},
      {"Mozilla/5.0 (SymbianOS/9.2; U; Series60/3.1 NokiaN95/11.0.026; Profile MIDP-2.0)", "NokiaN95", "11.0.026",
       "SymbianOS/9.2"},
      {"Java1.4.0", "Java", "1.4.0", "(unknown_os)"},
      {"Wget", "Wget", "(unknown_browser)", "(unknown_os)"},
      {"curl/7.88.1", "curl", "7.88.1", "(unknown_os)"},
      {"-", "(unspecified_browser)", "(unknown_browser)", "(unspecified_os)"},
      {"", "(unspecified_browser)", "(unknown_browser)", "(unspecified_os)"},
      {"something else", "(unknown_browser)", "(unknown_browser)", "(unknown_os)"},
      // Browsers of today claim to be several others.
      {"Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 "
       "Safari/537.36",
       "Chrome", "120.0.0.0", "Windows 10/11"},
      {"Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 "
       "Safari/537.36 Edg/120.0.2210.91",
       "Edge", "120.0.2210.91", "Windows 10/11"},
      {"Mozilla/5.0 (Macintosh; Intel Mac OS X 10.15; rv:121.0) Gecko/20100101 Firefox/121.0", "Firefox", "121.0",
       "Mac OS X"},
      {"Mozilla/5.0 (Linux; Android 13; SM-G991B) AppleWebKit/537.36 (KHTML, like Gecko) SamsungBrowser/23.0 "
       "Chrome/115.0.0.0 Mobile Safari/537.36",
       "Samsung Internet", "23.0", "Android 13"},
      {"Mozilla/5.0 (Windows NT 6.1; WOW64; Trident/7.0; rv:11.0) like Gecko", "Internet Explorer", "11.0",
       "Windows 7"},
      {"Mozilla/5.0 (iPhone; CPU iPhone OS 17_4 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.4 "
       "Mobile/15E148 Safari/604.1",
       "Safari", "17.4", "iPhone/17_4 "},
      {"Mozilla/5.0 (X11; Linux i686; rv:45.0) Gecko/20100101 Thunderbird/45.8.0 Lightning/4.7.8", "Thunderbird",
       "45.8.0", "Linux"},
      {"Mozilla/5.0 Gecko/20100115 Firefox/3.6", "Firefox", "3.6", "(unknown_os)"},
      // A second comment does not reach into the first one; servers may write "+" for a blank.
      {"Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko; compatible; x) Chrome/99.0 Safari/5",
       "Chrome", "99.0", "Linux"},
      {"Mozilla/5.0+(Windows+NT+5.1)+AppleWebKit/537.36+(KHTML,+like+Gecko)+Chrome/35.0.2309.372+Safari/537.36",
       "Chrome", "35.0.2309.372", "Windows XP"},
      {"Datadog+Agent/7.50.0", "Datadog Agent", "7.50.0", "(unknown_os)"},
      {"Mozilla/5.0 (iPhone; CPU iPhone OS 17_4 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Mobile/21E219 "
       "[FBAN/FBIOS;FBAV/458.0.0.40.104;FBBV/586789347]",
       "Facebook", "458.0.0.40.104", "iPhone/17_4 "},
      {"Mozilla/5.0 (iPhone; CPU iPhone OS 17_4 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Mobile/15E148",
       "WebKit", "605.1.15", "iPhone/17_4 "},
      // Apps of iPhones show pages, too.
      {"Mozilla/5.0 (iPhone; CPU iPhone OS 18_7 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Mobile/15E148 "
       "Safari/604.1 [FBAN/FBIOS;FBDV/iPhone17,1]",
       "Facebook", "(unknown_browser)", "iPhone/18_7 "},
      {"Mozilla/5.0 (Linux; Android 16; Pixel 10; wv) AppleWebKit/537.36 (KHTML, like Gecko) Version/4.0 "
       "Chrome/146.0.7680.174 Mobile Safari/537.36 MetaIAB Facebook",
       "Facebook", "(unknown_browser)", "Android 16"},
      {"Mozilla/5.0 (iPhone; CPU iPhone OS 18_7 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Mobile/15E148 "
       "musical_ly_42.5.0 JsSdk/2.0 NetType/WIFI",
       "TikTok", "42.5.0", "iPhone/18_7 "},
      {"Mozilla/5.0 (iPhone; CPU iPhone OS 18_7 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Mobile/15E148 "
       "[LinkedInApp]/9.31.1",
       "LinkedIn", "9.31.1", "iPhone/18_7 "},
      {"Mozilla/5.0 (iPhone; CPU iPhone OS 18_7 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Mobile/22H20 "
       "Barcelona 405.0.0.27.68 (iPhone17,1; iOS 18_7)",
       "Threads", "405.0.0.27.68", "iPhone/18_7 "},
      {"Mozilla/5.0 (iPhone; CPU iPhone OS 18_7 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.7 "
       "Mobile/15E148 Safari/604.1 Twitter for iPhone/11.30",
       "X", "11.30", "iPhone/18_7 "},
      {"Mozilla/5.0 (Linux) mirall/3.12.3git (Nextcloud, ubuntu)", "mirall", "3.12.3git", "Linux"},
      {"Mozilla/5.0 (compatible; Odin; https://docs.example.com/)", "Odin", "(unknown_browser)", "(unknown_os)"},
      {"Mozilla/5.0 (compatible; Site Browser/1.0; +https://example.com/)", "Site", "(unknown_browser)",
       "(unknown_os)"},
      {"Handheld/2.1 Browser/PocketOS WAP", "Handheld", "2.1", "PocketOS"},
      {"Mozilla/5.0", "(unknown_browser)", "(unknown_browser)", "(unknown_os)"},
      {"Mozilla/5.0%20(X11;%20Linux%20x86_64;%20rv:121.0)%20Gecko/20100101%20Firefox/121.0", "Firefox", "121.0",
       "Linux"},
  };
  for (const Case& c : cases) {
    // The reference is used only until the next parse, so the test does not rely on the result
    // living longer.
    const UserAgent& result = ParseUserAgent(ctx, c.agent);
    EXPECT_STREQ(result.browserType.c_str(), c.browser) << c.agent;
    EXPECT_STREQ(result.browserVersion.c_str(), c.version) << c.agent;
    EXPECT_STREQ(result.operatingSystem.c_str(), c.system) << c.agent;
    // This holds for placeholders too: "something else" gives
    // "(unknown_browser)/(unknown_browser)".
    EXPECT_EQ(result.webBrowser, result.browserType + "/" + result.browserVersion);
    // Wget and curl are no spiders here, because this test does not load the shipped list.
    EXPECT_STREQ(result.spider.c_str(), "(no_spider)");
  }
}

TEST_F(UserAgentTest, SpidersShareOneBrowserText) {
  // The agent contains the fixture's substring "Googlebot", which is enough to make it a spider.
  const UserAgent& robot =
      ParseUserAgent(ctx, "Mozilla/5.0 (compatible; Googlebot/2.1; +http://www.google.com/bot.html)");
  EXPECT_TRUE(robot.isSpider);
  EXPECT_STREQ(robot.spider.c_str(), "Googlebot");
  // A fixed text takes the place of type and version, so that robots do not show up as browsers of
  // their own.
  EXPECT_STREQ(robot.webBrowser.c_str(), "(spider)");
}

}  // namespace

// Where their field has levels, the versions of a system lie below it, and nothing else does.
TEST_F(UserAgentTest, SystemsWithLevels) {
  // A slash begins a lower level in this form. So Android gets one before its version,
  // "Android/15" and not "Android 15", and Windows 10/11 is written "Windows 10-11", or "11" would
  // become a version below "Windows 10". Linux has no version here and stays on one level. Only
  // the first row names std::pair, and the element type of the list is deduced from it.
  for (const auto& [comment, system] : {std::pair("Linux; Android 15; K", "Android/15"),
                                        {"iPhone; CPU iPhone OS 17_4 like Mac OS X", "iPhone/17_4 "},
                                        {"Windows NT 10.0; Win64; x64", "Windows 10-11"},
                                        {"X11; Linux x86_64", "Linux"}}) {
    // The agent is only the Mozilla token and the comment, so the system must be found without any
    // browser name behind it.
    EXPECT_STREQ(ParseUserAgent(ctx, "Mozilla/5.0 (" + std::string(comment) + ")").systemWithLevels.c_str(), system);
  }
}

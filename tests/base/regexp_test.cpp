#include "base/regexp.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "base/debug_output.h"
#include "support/scratch_directory.h"

TEST(Regexp, FindsTheLeftmostMatchAndItsGroups) {
  Regexp expression("([a-z]+)=(\"[^\"]*\"|[^ ]*)( (x))?");
  RegexpMatch match;
  std::string text = "12 user=\"a b\" port=80";
  ASSERT_TRUE(expression.Search(text, match));
  EXPECT_EQ(match[0], "user=\"a b\"");
  EXPECT_EQ(match[2], "\"a b\"");
  EXPECT_EQ(match.Start(1), 3);
  EXPECT_EQ(match.End(1), 7);
  EXPECT_EQ(match[4], "");
  EXPECT_EQ(match.Start(4), -1);
  EXPECT_EQ(match.Start(99), -1);
  EXPECT_FALSE(expression.Search("no pair", match));

  text = "\"GET /a HTTP/1.1\"";
  ASSERT_TRUE(Regexp("\"([^\" ]*) ?([^\" ]*) ?([^\"]*)\"").Search(text, match));
  EXPECT_EQ(match[2], "/a");
  EXPECT_EQ(match[3], "HTTP/1.1");

  EXPECT_TRUE(Regexp("CAT", true).Matches("a cat"));
  EXPECT_FALSE(Regexp("CAT").Matches("a cat"));
  EXPECT_FALSE(Regexp("a(").IsValid());
  EXPECT_FALSE(Regexp("a(").Matches("a("));
}

TEST(Regexp, WildcardsMatchWholeTexts) {
  struct {
    const char* wildcard;
    const char* text;
    bool matches;
  } cases[] = {
      {"*.html", "report.html", true},          {"report.html", "reportxhtml", false},
      {"report.html", "x\nreport.html", false}, {"c?", "cat", false},
      {"f(x)|[$^]{\\}", "f(x)|[$^]{\\}", true}, {"*", "", true},
  };
  for (auto& c : cases) {
    EXPECT_EQ(Regexp(WildcardToRegexp(c.wildcard, true)).MatchesWhole(c.text), c.matches)
        << c.wildcard << " " << c.text;
  }
}

TEST(Regexp, ReportsOnceThatItGivesUp) {
  ScratchDirectory scratch;
  outputSwitches.messageLog = scratch + "Messages.log";
  Regexp expression("(a*)*(a*)*(a*)*b");
  std::string text(2000, 'a');
  for (int i = 0; i < 2; i++) EXPECT_FALSE(expression.Matches(text));
  outputSwitches.messageLog.clear();
  std::string log = scratch.Read("Messages.log");
  EXPECT_NE(log.find("not matching: (a*)*(a*)*(a*)*b\n"), std::string::npos) << log;
  EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 1);
}

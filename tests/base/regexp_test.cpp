/*
 * Checks searching with groups, the dialect of stored expressions, wildcards, and what happens
 * when a search becomes too costly.
 */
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
  // The end is exclusive: "user" takes the places 3 to 6.
  EXPECT_EQ(match.End(1), 7);
  EXPECT_EQ(match[4], "");
  // A group that took no part has the start -1 and an empty text; a number beyond the last group
  // is allowed too.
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
  // An invalid expression matches nothing, not even its own text.
  EXPECT_FALSE(Regexp("a(").Matches("a("));
}

// Profiles hold expressions that were written for other engines than today's.
TEST(Regexp, KeepsTheMeaningOfStoredExpressions) {
  // Long enough to show a matcher that needs stack for each turn of a repeated group. The cases
  // point into this string, so it must outlive them.
  const std::string longText = "{\"uri\":\"/" + std::string(20000, 'x') + "\"}";
  struct {
    // A backslash in brackets is a plain character: [\]] is a set of just the backslash, followed
    // by a bracket, and finds \] but not a lone ]. Yet \d in brackets still means digits.
    const char* expression;
    std::string text;
    const char* found;  // null: no match
  } cases[] = {
      {"[\\]]", "a]b", nullptr},
      {"[\\]]", "a\\]b", "\\]"},
      {"\"[^\"\\]*\"", "\"a\\b\" \"c\"", "\" \""},
      {"[]x[]+[^]]", "a[x]]b", "[x]]b"},
      {"[[:digit:]\\.]+", "a\\1.2", "\\1.2"},
      {"[\\d.]+", "a\\1.2", "1.2"},
      {"\\<cat\\>", "concat cat", "cat"},
      {"\\u\\l+", "the Cat", "Cat"},
      {"\\`b|\\Q[\\d]\\E", "a\nb[\\d]", "[\\d]"},
      {"^b.c$", "a\nb\nc\r\nd", "b\nc"},
      {"a|ab", "xab", "a"},
      {"([^\"\\]|\\\\.)*\"}", longText, longText.c_str() + 8},
  };
  RegexpMatch match;
  for (const auto& c : cases) {
    const bool found = Regexp(c.expression).Search(c.text, match);
    EXPECT_EQ(found ? match[0] : "no match", std::string_view(c.found ? c.found : "no match")) << c.expression;
  }
}

TEST(Regexp, WildcardsMatchWholeTexts) {
  struct {
    const char* wildcard;
    const char* text;
    bool matches;
  } cases[] = {
      {"*.html", "report.html", true},
      {"report.html", "reportxhtml", false},
      {"report.html", "x\nreport.html", false},
      {"c?", "cat", false},
      {"f(x)|[$^]{\\}", "f(x)|[$^]{\\}", true},
      {"*", "", true},
      {"jos?", "jos\u00e9", true},
      {"jos??", "jos\u00e9", false},
      {"jos?", "jos\xe9", true},
      {"?\u00e9?", "\U0001f600\u00e9a", true},
  };
  for (auto& c : cases) {
    EXPECT_EQ(Regexp(WildcardToRegexp(c.wildcard, true)).MatchesWhole(c.text), c.matches)
        << c.wildcard << " " << c.text;
  }
}

TEST(Regexp, ReportsOnceThatItGivesUp) {
  ScratchDirectory scratch;
  outputSwitches.messageLog = scratch + "Messages.log";
  Regexp expression("(a+)+$");
  // The final b rules out a match, but nested repetition has exponentially many ways to split the
  // letters before it.
  const std::string text = std::string(2000, 'a') + "b";
  for (int i = 0; i < 2; i++) EXPECT_FALSE(expression.Matches(text));
  // The switch is global, and the scratch directory ends with this test.
  outputSwitches.messageLog.clear();
  std::string log = scratch.Read("Messages.log");
  EXPECT_NE(log.find("not matching: (a+)+$\n"), std::string::npos) << log;
  EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 1);
}

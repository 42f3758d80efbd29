/*
 * Checks which groups a regular expression cuts out of a log line, for rows of simple pieces as
 * well as for expressions that need a general matcher. Groups builds the pattern, matches one line
 * and turns the views it gets into texts to compare.
 */
#include "logs/entries/line_pattern.h"

#include <gmock/gmock.h>

#include "base/errors.h"
#include "support/test_context.h"

using testing::ElementsAre;

class LinePatternTest : public testing::Test, protected TestContext {
 protected:
  // The groups, or "no match". A group that took no part is "(none)".
  std::vector<std::string> Groups(const char* expression, std::string_view line) {
    std::vector<std::string_view> groups;
    if (!LinePattern(expression).Match(line, groups)) return {"no match"};
    std::vector<std::string> texts;
    // A group without data took no part, while one that matched nothing is an empty text that has
    // data.
    for (std::string_view group : groups) texts.push_back(group.data() ? std::string(group) : "(none)");
    return texts;
  }
};

TEST_F(LinePatternTest, GivesEachPieceAsMuchAsItCanTake) {
  const char* request =
      "^([^ ]+) \\[([0-9]+/[A-Z][a-z][a-z]/[0-9]+:[0-9:]+) [-+][0-9]+\\] \"([^\" ]*) ?([^\" ]*) ?([^\"]*)\"";
  EXPECT_THAT(Groups(request, "::1 [10/Oct/2000:13:55:36 -0700] \"GET /a HTTP/1.0\" 200"),
              ElementsAre("::1", "10/Oct/2000:13:55:36", "GET", "/a", "HTTP/1.0"));
  // The blanks between the parts of the request are optional, so a lone - fills the first part and
  // leaves two empty groups.
  EXPECT_THAT(Groups(request, "::1 [10/Oct/2000:13:55:36 -0700] \"-\" 400"),
              ElementsAre("::1", "10/Oct/2000:13:55:36", "-", "", ""));
  EXPECT_THAT(Groups(request, "::1 [10/Oct/2000:13:55:36 -0700] \"GET"), ElementsAre("no match"));
  // A ] directly behind [ or [^ is an ordinary character of the set, so the first group takes x-]
  // and stops at a.
  EXPECT_THAT(Groups("^([]x-]+)([^]]?)(.*)$", "x-]ab"), ElementsAre("x-]", "a", "b"));
}

// Rows of pieces that must give characters back, and what is no plain row, follow the same rule.
TEST_F(LinePatternTest, FallsBackToTheGeneralMatcher) {
  EXPECT_THAT(Groups("^(.*) ([0-9]+)$", "a b 12"), ElementsAre("a b", "12"));
  // With a alone, the b would remain and nothing behind could take it, so the first group has to
  // be ab.
  EXPECT_THAT(Groups("^(a|ab)(c|bcd)?x?$", "ab"), ElementsAre("ab", "(none)"));
  EXPECT_THAT(Groups("([0-9]+)", "abc 12"), ElementsAre("12"));
  EXPECT_THAT(Groups("^([[:digit:]]{2}) ?([^ ]*) ?(.*)", "12 b c"), ElementsAre("12", "b", "c"));
  EXPECT_THROW(LinePattern("(a"), Error);
}

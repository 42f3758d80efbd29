/*
 * Checks regular expressions, wildcards and the rules that rewrite words. The groups of a match
 * outlive the script that made it and can be read by later ones. ApplyArrowRule() is called
 * directly, with its rules as subnodes of volatile.rules and its errors turned into text.
 */
#include "base/errors.h"
#include "config/messages.h"
#include "script/builtins_fixture.h"
#include "script/interp/arrow_rules.h"

using BuiltinsPatternsTest = BuiltinsTest;

TEST_F(BuiltinsPatternsTest, RemembersTheLastMatch) {
  // The match runs before $1 to $3 are read in the same expression. A group that took no part is
  // empty, and '$0' within quotes stays as it is. The search may start anywhere: 'b+' finds bb in
  // abbc.
  ExpectValues({
      {"matches_regular_expression('cat123', '([a-z]+)([0-9]+)(x)?') . '|$0|' . $1 . '|' . $2 . '|' . $3",
       "true|$0|cat|123|"},
      // Case counts, and a failed match leaves the last one in place.
      {"matches_regular_expression('CAT', 'cat') . $2", "false123"},
      {"volatile.p = 'b+'; matches_regular_expression('abbc', volatile.p) . $0", "truebb"},
  });
  ExpectErrors({{"matches_regular_expression('a', 'a(')", "$lang_messages.ERROR_COMPILING_REGEXP"}});
}

TEST_F(BuiltinsPatternsTest, WildcardsMatchTheWholeText) {
  // A dot or a parenthesis stands for itself, and '?' is exactly one character. In the loop the
  // pattern is a0, a1 and a2 in turn, so a compiled pattern may not be kept for the place alone.
  ExpectValues({
      {"matches_wildcard_expression('report.html', '*.html')", "true"},
      {"matches_wildcard_expression('reportxhtml', 'report.html')", "false"},
      {"matches_wildcard_expression('ca', 'c?')", "true"},
      {"matches_wildcard_expression('cat', 'c?')", "false"},
      {"matches_wildcard_expression('f(x)', 'f(x)')", "true"},
      {"matches_wildcard_expression(\"x\\nreport.html\", 'report.html')", "false"},
      // The same place in the script, another pattern each time.
      {"for (int i = 0; i < 3; i++) (matches_wildcard_expression('a1', 'a' . i))", "falsetruefalse"},
  });
}

TEST_F(BuiltinsPatternsTest, TheFirstRuleThatMatchesRewritesTheWord) {
  // The rules are tried in this order, and the broken rules.d does no harm until a word gets past
  // the first three.
  for (auto& [name, rule] : std::initializer_list<std::pair<const char*, const char*>>{
           {"rules.a", "^(.*)y$ -> $1ies"},
           {"rules.b", "^(hit)(s)$ -> [$0][$3][$1]2$"},
           {"rules.c", "^.*s$ -> $0es"},
           {"rules.d", "no arrow"},
       })
    SetNodeString(state.volatileNode, name, rule);
  auto apply = [&](const char* word) -> std::string {
    try {
      return ApplyArrowRule(ctx, "volatile.rules", word);
    } catch (const Error& error) {
      return GetErrorText(ctx, error);
    }
  };
  EXPECT_EQ(apply("city"), "cities");
  // $3 took no part and is empty; the 2$ names no group and stays.
  EXPECT_EQ(apply("hits"), "[hits][][hit]2$");
  // $0 brings in the text $1s, which is not searched for groups again.
  EXPECT_EQ(apply("$1s"), "$1ses");
  EXPECT_EQ(apply("day off").find("No -> found in volatile.rules.d"), 0U);
  SetNodeString(state.volatileNode, "rules.d", "( -> x");
  EXPECT_EQ(apply("day off").find("$lang_messages.ERROR_INVALID_REGEXP_IN_RULES"), 0U);
  SetNodeString(state.volatileNode, "rules.d", "^x -> y");
  // A word that no rule matches comes back unchanged.
  EXPECT_EQ(apply("day off"), "day off");
}

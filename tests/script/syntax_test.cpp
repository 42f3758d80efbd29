/*
 * Runs scripts that cannot be parsed and checks the message that comes back in place of a value.
 * Short scripts are checked for a telling part of it, a script in a node for the whole text with
 * the place of the error.
 */
#include "script/script_fixture.h"

TEST_F(ScriptTest, SyntaxErrorsShowWhereTheyAre) {
  const Case cases[] = {
      {"f(", "unknown variable 'f' in expression; there is no built-in"},
      {"length(1, 2)", "Expected ) in expression; found ','"},
      {"split('a')", "Expected , in expression; found ')'"},
      {"(1", "Expected ) in expression; found the end of the text"},
      {"'a' 'b'", "Unknown operator in expression"},
      {"true_x", "Unknown operator in expression"},
      {"'abc", "Missing closing ' in expression"},
      {"1 +", "expected a value, but found 'the end'"},
      {"if true 1", "Unknown operator"},
      {"if true", "ERROR_MISSING_THEN"},
      {"a }", ""},
      {"int 5", "Expected identifier"},
      {"int last", "'last' is a keyword"},
      {"int i; --i", "-- must stand behind the variable"},
      {"int i; int j; i = j = 1", "one variable at a time"},
  };
  // The value of a case is only a part of the message. An empty one is found in any text, so that
  // for "a }" just the beginning counts.
  for (const Case& c : cases) {
    std::string message = Run(c.script);
    EXPECT_TRUE(message.starts_with("Syntax error: ")) << message;
    EXPECT_NE(message.find(c.value), std::string::npos) << c.script << ": " << message;
  }
  Set("lib.bad", "int i = 1;\nint j = 2;\n\n\ti = [;\nj\nk\nl");
  EXPECT_EQ(RunNode("lib.bad"),
            "Syntax error: expected a value, but found '['\n\n"
            "The script in 'lib.bad' cannot be read (line 4):\n\n"
            "------------------------------------------------------------\n"
            "int j = 2;\n\n\ti = [;\n\t    ^\nj\nk\n"
            "------------------------------------------------------------\n");
}

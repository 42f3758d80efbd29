#include <gtest/gtest.h>

#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/errors.h"
#include "script/interp/evaluate.h"
#include "support/test_context.h"

class ScriptTest : public testing::Test, protected TestContext {
 protected:
  std::string Run(std::string_view script) {
    try {
      return std::string(GetCompiledCode(ctx, script).Text(ctx));
    } catch (const sstring& message) {
      ResetErrorStream(ctx);
      return message.c_str();
    }
  }
  std::string Expand(std::string_view text) {
    try {
      return ExpandTemplate(ctx, text);
    } catch (const sstring& message) {
      ResetErrorStream(ctx);
      return message.c_str();
    }
  }
};

TEST_F(ScriptTest, RunsStatementsAndExpandsText) {
  SetNodeString(ctx, state.volatileNode, "x", "7");
  SetNodeString(ctx, state.volatileNode, "rows.a", "1");
  SetNodeString(ctx, state.volatileNode, "rows.b", "2");
  struct {
    const char* script;
    const char* value;
  } cases[] = {
      {"", ""},
      {"'a' . \"b\"", "ab"},
      {"'a'; 'b'; volatile.x", "ab7"},
      {"int i = 5; i", "5"},
      {"if true then 'x' else 'y'", "x"},
      {"if (false) then ('x'); else ('y'); 'z'", "yz"},
      {"subroutine(f(string a, string b), ('<' . a . '|' . b . '>')); f('1', f('2', '3'))", "<1|<2|3>>"},
  };
  for (auto& c : cases) EXPECT_EQ(Run(c.script), c.value) << c.script;
  EXPECT_EQ(Expand("a $volatile.x. {= 'b' . volatile.x =} \\$x \\{= $"), "a 7. b7 $x {= $");
}

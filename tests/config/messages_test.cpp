/*
 * Checks how GetErrorText() makes a readable text of an error through the hook that expands
 * messages. The tests put their own functions into the global hooks, and the fixture puts the old
 * ones back.
 */
#include "config/messages.h"

#include <gtest/gtest.h>

#include "base/errors.h"
#include "config/hooks.h"
#include "config/node_access.h"
#include "support/test_context.h"

namespace {

class Messages : public testing::Test, protected TestContext {
 protected:
  ~Messages() override { hooks = before; }

  const Hooks before = hooks;
};

TEST_F(Messages, ExpandOnlyTheProgramsOwnText) {
  // This hook shows the parameters it finds in the volatile node, so "(a,b)" proves that they were
  // set before the expansion.
  hooks.expandText = [](RunContext& ctx, std::string_view text) {
    return std::string(text) + "(" + GetNodeString(ctx.processState.volatileNode, "param1") + "," +
           GetNodeString(ctx.processState.volatileNode, "name") + ")";
  };
  const Error error = Error("$lang_messages.X", {"a"}).With("name", "b");
  EXPECT_EQ(GetErrorText(ctx, error), "$lang_messages.X(a,b)");
  // Plain text may hold what came from outside, so it must not reach the hook, which would add
  // "(".
  EXPECT_EQ(GetErrorText(ctx, PlainError("{=exec('x')=}")), "{=exec('x')=}");
}

TEST_F(Messages, AreShownByTheirKeysWhenTheLanguageLacksThem) {
  // The hook itself asks for the text of an error. The inner call must return the bare key, or the
  // two would call each other without end.
  hooks.expandText = [](RunContext& ctx, std::string_view) { return GetErrorText(ctx, Error("$another")) + "!"; };
  EXPECT_EQ(GetErrorText(ctx, Error("$first")), "$another!");
  hooks.expandText = [](RunContext&, std::string_view) -> std::string { throw Error("$another"); };
  EXPECT_EQ(GetErrorText(ctx, Error("$first")), "$first");
}

}  // namespace

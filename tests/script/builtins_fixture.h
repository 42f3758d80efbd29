#pragma once

#include <gtest/gtest.h>

#include <initializer_list>

#include "base/errors.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/evaluate.h"
#include "support/test_context.h"

// Runs script texts and compares what they give.
class BuiltinsTest : public testing::Test, protected TestContext {
 protected:
  struct Case {
    std::string script;
    std::string value;
  };

  // The text of the result, or the message of the error.
  std::string Run(std::string_view script) {
    try {
      return std::string(GetCompiledCode(ctx, script).Text(ctx));
    } catch (const Error& error) {
      return GetErrorText(ctx, error);
    } catch (const EndOfRun&) {
      return "end of run";
    }
  }
  void ExpectValues(std::initializer_list<Case> cases) {
    for (const Case& c : cases) EXPECT_EQ(Run(c.script), c.value) << c.script;
  }
  // Messages go on with the place of the error.
  void ExpectErrors(std::initializer_list<Case> cases) {
    for (const Case& c : cases) EXPECT_EQ(Run(c.script).substr(0, c.value.size()), c.value) << c.script;
  }
};

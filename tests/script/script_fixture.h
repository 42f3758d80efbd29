/*
 * Adds to the fixture for built-ins what tests of the language need: setting and reading nodes by
 * their path from the root, and running a node or expanding a text. ValueOrError() wraps both ways
 * of running, so a test compares one string whether the script succeeded or failed.
 */
#pragma once

#include "base/errors.h"
#include "config/messages.h"
#include "script/builtins_fixture.h"

// For the language itself: scripts in nodes, template text and the places that errors name.
class ScriptTest : public BuiltinsTest {
 protected:
  // Short messages with their placeholders, so that a test can compare the complete text of an
  // error.
  ScriptTest() {
    Set("lang_messages.ERROR_UNKNOWN_VARIABLE", "unknown variable '$variable_name' in $parsing_location");
    Set("lang_messages.ERROR_WHILE_PARSING_NODE", "The script in '$parsing_node' cannot be read");
    Set("lang_messages.ERROR_EXPECTED_VSI", "expected a value, but found '$p'");
    Set("lang_messages.ERROR_MISSING_PAREN_TO_END_VAR", "')' is missing after '$p'");
  }

  // The default kind lets the value hold script or variables.
  void Set(const char* path, std::string_view value, TextKind kind = TextKind::Template) {
    SetNodeString(state.root, path, value, kind);
  }
  std::string Get(const char* path) { return GetNodeString(state.root, path); }

  // The traceback is stored on failure and not cleared on success, so read it right after the
  // failing call.
  std::string ValueOrError(auto action) {
    try {
      return action();
    } catch (const Error& error) {
      traceback = error.GetTraceback();
      return GetErrorText(ctx, error);
    }
  }
  std::string RunNode(const char* path) {
    return ValueOrError([&] { return std::string(CompileNodeByPath(ctx, path).Text(ctx)); });
  }
  std::string Expand(std::string_view text) {
    return ValueOrError([&] { return ExpandText(ctx, text); });
  }

  std::string traceback;  // of the last error
};

/*
 * Checks how errors are raised, expanded, registered and translated from C++ exceptions. The tests
 * put functions of their own into the global hooks, raise errors in a plain context and look at
 * the message that ErrorOf returns.
 */
#include "foundation/errors.h"

#include <gtest/gtest.h>

#include "foundation/hooks.h"
#include "support/error_of.h"
#include "support/plain_context.h"

namespace {

class Errors : public testing::Test {
 protected:
  // The hooks are global, so those of one test would otherwise act in the next.
  ~Errors() override { hooks = Hooks(); }

  PlainContext ctx;
};

TEST_F(Errors, ExpandOnlyTheProgramsOwnText) {
  hooks.setMessageParameter = [](RunContext&, const char*, std::string_view) {};
  hooks.expandText = [](RunContext&, std::string_view text) { return "expanded " + std::string(text); };
  EXPECT_EQ(ErrorOf([&] { RaiseMessage(ctx, "$lang_messages.X", {"a"}); }), "expanded $lang_messages.X");
  EXPECT_EQ(ErrorOf([&] { RaiseText(ctx, "{=exec('x')=}"); }), "{=exec('x')=}");
  EXPECT_TRUE(Contains(ctx.errorTraceback, "errors_test.cpp:"));
}

// Both hooks raise errors of their own while the first is reported, and its text stays as it was
// given.
TEST_F(Errors, AnErrorWhileReportingLeavesTheFirstOne) {
  hooks.expandText = [](RunContext& ctx, std::string_view) -> std::string { RaiseText(ctx, "second"); };
  hooks.errorRegistered = [](RunContext& ctx) { RaiseText(ctx, "third"); };
  EXPECT_EQ(ErrorOf([&] { RaiseMessage(ctx, "first"); }), "first");
  EXPECT_EQ(ctx.errorMessage, "first");
}

TEST_F(Errors, AreRegisteredOnceEachEvenWithoutAReset) {
  // Static, so that the lambda needs no capture. It outlives the test and is therefore set to 0 at
  // each start.
  static int registered;
  registered = 0;
  hooks.errorRegistered = [](RunContext&) { registered++; };
  EXPECT_EQ(ErrorOf([&] { RaiseText(ctx, "one"); }), "one");
  RegisterError(ctx);
  EXPECT_EQ(registered, 1);
  EXPECT_EQ(ErrorOf([&] { RaiseText(ctx, "two"); }), "two");
  // This text ends a run without an error, so the count stays at 2.
  EXPECT_EQ(ErrorOf([&] { RaiseText(ctx, noErrorExit); }), noErrorExit);
  EXPECT_EQ(registered, 2);
}

TEST_F(Errors, OfTheStandardLibraryAreErrorsToo) {
  EXPECT_EQ(ErrorOf([&] { TranslateExceptions(ctx, [] { throw std::bad_alloc(); }); }),
            "$lang_messages.ERROR_OUT_OF_MEMORY2");
  EXPECT_EQ(ErrorOf([&] { TranslateExceptions(ctx, [&] { RaiseText(ctx, "own"); }); }), "own");
  EXPECT_TRUE(ErrorOf([&] { TranslateExceptions(ctx, [] { std::string().at(1); }); }).starts_with("Internal: "));
}

}  // namespace

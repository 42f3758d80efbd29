#include "base/errors.h"

#include <gtest/gtest.h>

#include "base/hooks.h"
#include "support/error_of.h"
#include "support/plain_context.h"

namespace {

class Errors : public testing::Test {
 protected:
  ~Errors() override { hooks = Hooks(); }

  PlainContext ctx;
};

TEST_F(Errors, ExpandOnlyTheProgramsOwnText) {
  hooks.setMessageParameter = [](RunContext&, const char*, std::string_view) {};
  hooks.expandText = [](RunContext&, std::string_view text) { return "expanded " + std::string(text); };
  EXPECT_EQ(ErrorOf([&] { RaiseMessage(ctx, "$lang_messages.X", {"a"}); }), "expanded $lang_messages.X");
  EXPECT_EQ(ErrorOf([&] { RaiseText(ctx, "{=exec('x')=}"); }), "{=exec('x')=}");
}

TEST_F(Errors, AMessageThatTheLanguageLacksIsShownByItsKey) {
  hooks.expandText = [](RunContext& ctx, std::string_view) -> std::string { RaiseMessage(ctx, "$another"); };
  EXPECT_EQ(ErrorOf([&] { RaiseMessage(ctx, "$first"); }), "$first");
}

TEST_F(Errors, NameTheirPlaceAndWhatWasBeingDone) {
  try {
    WithErrorNote([] { return " (in x.cfg)"; }, [&] { RaiseText(ctx, "No value"); });
    FAIL();
  } catch (const Error& error) {
    EXPECT_EQ(error.message, "No value (in x.cfg)");
    EXPECT_TRUE(error.GetTraceback().ends_with("errors_test.cpp:" + std::to_string(error.line) + "\n"));
  }
}

TEST_F(Errors, OfTheStandardLibraryAreErrorsToo) {
  EXPECT_TRUE(ErrorOf([&] {
                TranslateExceptions(ctx, [] { throw std::bad_alloc(); });
              }).starts_with("$lang_messages.ERROR_OUT_OF_MEMORY2: "));
  EXPECT_EQ(ErrorOf([&] { TranslateExceptions(ctx, [&] { RaiseText(ctx, "own"); }); }), "own");
  EXPECT_TRUE(ErrorOf([&] { TranslateExceptions(ctx, [] { std::string().at(1); }); }).starts_with("Internal: "));
}

}  // namespace

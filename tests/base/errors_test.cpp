#include "base/errors.h"

#include <gtest/gtest.h>

#include "base/hooks.h"
#include "config/messages.h"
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
  EXPECT_EQ(ErrorOf([&] { throw Error("$lang_messages.X", {"a"}); }), "expanded $lang_messages.X");
  EXPECT_EQ(ErrorOf([&] { throw PlainError("{=exec('x')=}"); }), "{=exec('x')=}");
}

TEST_F(Errors, AMessageThatTheLanguageLacksIsShownByItsKey) {
  hooks.expandText = [](RunContext& ctx, std::string_view) -> std::string { throw Error("$another"); };
  EXPECT_EQ(ErrorOf([&] { throw Error("$first"); }), "$first");
}

TEST_F(Errors, NameTheirPlaceAndWhatWasBeingDone) {
  try {
    WithErrorNote([] { return " (in x.cfg)"; }, [&] { throw PlainError("No value"); });
    FAIL();
  } catch (const Error& error) {
    EXPECT_EQ(GetErrorText(ctx, error), "No value (in x.cfg)");
    EXPECT_TRUE(error.GetTraceback().ends_with("errors_test.cpp:" + std::to_string(error.line) + "\n"));
  }
}

TEST_F(Errors, OfTheStandardLibraryAreErrorsToo) {
  EXPECT_TRUE(ErrorOf([&] {
                TranslateExceptions([] { throw std::bad_alloc(); });
              }).starts_with("$lang_messages.ERROR_OUT_OF_MEMORY2: "));
  EXPECT_EQ(ErrorOf([&] { TranslateExceptions([&] { throw PlainError("own"); }); }), "own");
  EXPECT_TRUE(ErrorOf([&] { TranslateExceptions([] { std::string().at(1); }); }).starts_with("Internal: "));
}

}  // namespace

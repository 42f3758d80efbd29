/*
 * Checks the text, the place and the notes that an error carries, and that exceptions of the
 * standard library are turned into errors.
 */
#include "base/errors.h"

#include <gtest/gtest.h>

#include "support/error_of.h"

namespace {

TEST(Errors, NameTheirPlaceAndWhatWasBeingDone) {
  try {
    // The note comes after the parameters of the message, without a separator of its own.
    WithErrorNote([] { return " (in x.cfg)"; }, [] { throw Error("$key", {"a", "b"}); });
    FAIL();
  } catch (const Error& error) {
    EXPECT_STREQ(error.what(), "$key: a, b (in x.cfg)");
    // Takes the line from the error itself, so that edits above do not break the test.
    EXPECT_TRUE(error.GetTraceback().ends_with("errors_test.cpp:" + std::to_string(error.line) + "\n"));
  }
}

TEST(Errors, OfTheStandardLibraryAreErrorsToo) {
  EXPECT_TRUE(ErrorOf([] {
                TranslateExceptions([] { throw std::bad_alloc(); });
              }).starts_with("$lang_messages.ERROR_OUT_OF_MEMORY2: "));
  EXPECT_EQ(ErrorOf([] { TranslateExceptions([] { throw PlainError("own"); }); }), "own");
  EXPECT_TRUE(
      ErrorOf([] { TranslateExceptions([] { static_cast<void>(std::string().at(1)); }); }).starts_with("Internal: "));
}

}  // namespace

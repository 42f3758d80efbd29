/*
 * Checks the rewriting of texts and the temporary strings of a context, which stay valid and in
 * place until their pools are reset.
 */
#include <gtest/gtest.h>

#include "foundation/sstring.h"
#include "foundation/temp_strings.h"
#include "support/plain_context.h"

namespace {

TEST(Text, IsRewritten) {
  // Replacing goes from left to right without overlaps, and incomplete escapes such as %zz and %4
  // stay as they are.
  struct {
    std::string result;
    const char* expected;
  } cases[] = {
      {std::string(TrimTrailingWhitespace(" \t\r\n")), ""},
      {std::string(TrimTrailingWhitespace(" a b \n")), " a b"},
      {std::string(TrimLeadingWhitespace("  a b ")), "a b "},
      {UnescapeQuotes("it\\'s%20ok+%zz%4"), "it's ok+%zz%4"},
      {ReplaceAll("aaa", "aa", "b"), "ba"},
      {ReplaceAll("a.b.c", ".", "::"), "a::b::c"},
      {ReplaceAll("abc", "", "x"), "abc"},
      {ToUpperASCII("\xc3\xa4" "b1"), "\xc3\xa4" "B1"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.result, c.expected);
}

TEST(TempStrings, StayWhereTheyAreUntilTheReset) {
  PlainContext ctx;
  const char* first = CopyToTempString(ctx, "first");
  char* large = TempString(ctx, 2'000'000);
  // The terminator needs a byte beyond the length asked for.
  large[2'000'000] = '\0';
  // Many small strings after a large one must not move the first.
  for (int i = 0; i < 100'000; i++) {
    const char* text = CopyToTempString(ctx, "0123456789");
    ASSERT_EQ(reinterpret_cast<uintptr_t>(text) % 8, 0u);
  }
  EXPECT_STREQ(first, "first");
  ResetTempStringPools(ctx);
  EXPECT_STREQ(CopyToTempString(ctx, ""), "");
}

TEST(TempStrings, WriteNumbers) {
  PlainContext ctx;
  EXPECT_STREQ(LongToString(ctx, -45), "-45");
  EXPECT_STREQ(UInt64ToString(ctx, UINT64_MAX), "18446744073709551615");
  // An empty text counts as all digits.
  EXPECT_TRUE(IsAllDigits("") && IsAllDigits("012") && !IsAllDigits("12a"));
}

}  // namespace

#include <gtest/gtest.h>

#include "foundation/fstring.h"
#include "foundation/sstring.h"
#include "foundation/temp_strings.h"
#include "support/plain_context.h"

namespace {

TEST(SString, KeepsTheCountItWasMadeWith) {
  sstring shortened("abc", 2);
  sstring padded("a", 3);
  EXPECT_STREQ(shortened.c_str(), "ab");
  EXPECT_EQ(padded.length(), 3);
  EXPECT_TRUE(padded == "a");
  EXPECT_STREQ((padded + "b").c_str(), "ab");
  EXPECT_EQ(sstring(padded).length(), 1);
}

TEST(SString, Searches) {
  sstring text("xyzxyz");
  EXPECT_EQ(text.find("z", 3), 5);
  EXPECT_EQ(text.find('q'), -1);
  EXPECT_EQ(text.find("z", 7), -1);
  EXPECT_EQ(text.RFind("yz"), 4);
  EXPECT_EQ(text.RFind("yz", 3), 1);
  EXPECT_EQ(text.RFind('x'), 3);
  EXPECT_EQ(sstring("xyz").RFind("xyzw"), -1);
  EXPECT_EQ(sstring("xyz").RFind(""), 3);
  EXPECT_TRUE(text.StartsWith("") && text.EndsWith("") && text.EndsWith('z'));
  EXPECT_FALSE(sstring().EndsWith('a'));
  EXPECT_TRUE(sstring("B") < sstring("a"));
}

TEST(SString, EditsInPlace) {
  PlainContext ctx;
  struct {
    const char* text;
    const char* expected;
    void (*edit)(RunContext&, sstring&);
  } cases[] = {
      {"\"'x'\"", "x", [](RunContext&, sstring& s) { s.StripQuotes(); }},
      {"\"abc", "abc", [](RunContext&, sstring& s) { s.StripQuotes(); }},
      {"'\"'", "", [](RunContext&, sstring& s) { s.StripQuotes(); }},
      {" \t\r\n", "", [](RunContext&, sstring& s) { s.TrimTrailingWhitespace(); }},
      {"  a b ", "a b ", [](RunContext&, sstring& s) { s.TrimLeadingWhitespace(); }},
      {"a\"\"b", "a%22%22b", [](RunContext&, sstring& s) { s.EscapeDoubleQuotes(); }},
      {"it\\'s%20ok+%zz%4", "it's ok+%zz%4", [](RunContext& ctx, sstring& s) { s.UnescapeQuotes(ctx); }},
      {"aaa", "ba", [](RunContext& ctx, sstring& s) { s.ReplaceAll(ctx, "aa", "b"); }},
      {"a.b.c", "a::b::c", [](RunContext& ctx, sstring& s) { s.ReplaceAll(ctx, ".", "::"); }},
      {"abc", "abc", [](RunContext& ctx, sstring& s) { s.ReplaceAll(ctx, "", "x"); }},
      {"\xc3\xa4"
       "b1",
       "\xc3\xa4"
       "B1",
       [](RunContext&, sstring& s) { s.ToUpperASCII(); }},
  };
  for (const auto& c : cases) {
    sstring text(c.text);
    c.edit(ctx, text);
    EXPECT_STREQ(text.c_str(), c.expected) << c.text;
  }
}

TEST(TempStrings, StayWhereTheyAreUntilTheReset) {
  PlainContext ctx;
  const char* first = CopyToTempString(ctx, "first");
  char* large = TempString(ctx, 2'000'000);
  large[2'000'000] = '\0';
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
  EXPECT_TRUE(IsAllDigits("") && IsAllDigits("012") && !IsAllDigits("12a"));
}

TEST(FString, GrowsWithTextOfItsOwn) {
  PlainContext ctx;
  ScopedFstring text(ctx, "ab");
  for (int i = 0; i < 10; i++) text->Append(text->view());
  EXPECT_EQ(text->size(), 2048u);
  text->SetN("abcdef", 2, 3);
  text->AppendN("xy", 0, 5);
  text->Append('\0');
  EXPECT_STREQ(text->c_str(), "cdexy");
  text->ReplaceAll(ctx, "x", "--");
  text->set(text->view().substr(1));
  EXPECT_STREQ(text->c_str(), "de--y");
}

TEST(FString, ComesBackEmptyFromThePool) {
  PlainContext ctx;
  fstring* large = GetPooledFstring(ctx, "old");
  fstring* other = GetPooledFstring(ctx);
  large->Append(std::string(100'000, 'x'));
  ReleasePooledFstring(large);
  EXPECT_EQ(GetPooledFstring(ctx), large);
  EXPECT_TRUE(large->empty());
  EXPECT_NE(GetPooledFstring(ctx), other);
}

}  // namespace

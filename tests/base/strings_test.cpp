#include <gtest/gtest.h>

#include "base/base64.h"
#include "base/directories.h"
#include "base/sstring.h"

namespace {

TEST(Text, IsRewritten) {
  struct {
    std::string result;
    const char* expected;
  } cases[] = {
      {std::string(TrimTrailingWhitespace(" \t\r\n")), ""},
      {std::string(TrimTrailingWhitespace(" a b \n")), " a b"},
      {std::string(TrimLeadingWhitespace("  a b ")), "a b "},
      {std::string(StripQuotes("\"'x'\"")), "x"},
      {std::string(StripQuotes("'\"'")), ""},
      {std::string(GetLastPathComponent("/var/log/a.log")), "a.log"},
      {std::string(GetLastPathComponent("a.log")), "a.log"},
      {MakeFileNameSafe("a:b/c.d"), "a_b_c.d"},
      {DecodeBase64(EncodeBase64(" a\n") + "\r\n"), " a\n"},
      {DecodeBase64("YQ=="), "a"},
      {DecodeBase64("YQ"), ""},
      {UnescapeQuotes("it\\'s%20ok+%zz%4"), "it's ok+%zz%4"},
      {ReplaceAll("aaa", "aa", "b"), "ba"},
      {ReplaceAll("a.b.c", ".", "::"), "a::b::c"},
      {ReplaceAll("abc", "", "x"), "abc"},
      {ToUpperASCII("\xc3\xa4"
                    "b1"),
       "\xc3\xa4"
       "B1"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.result, c.expected);
}

}  // namespace

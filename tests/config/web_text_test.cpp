#include "config/web_text.h"

#include <gtest/gtest.h>

TEST(WebText, Substitutions) {
  struct Case {
    std::string result;
    const char* expected;
  };
  const Case cases[] = {
      {UrlEncode("a b\xE9"), "%61%20%62%E9"},
      {EscapeBracesAndDollar("$a {b} \\"), "\\$a \\{b\\} \\"},
      {UnescapeBackslashes("a\\n\\\\\\\"\\"), "a\n\\\"\\"},
      {MakeLowercaseIdentifier("Ab-1"), "ab_1"},
      {EncodeAsLowercaseToken("Ab-1"), "ab2d1"},
      {QuoteCommandLineArgument(""), "\"\""},
      {QuoteCommandLineArgument("a b"), "\"a b\""},
      {QuoteCommandLineArgument("a\"#b"), "a%22%23b"},
  };
  for (const Case& c : cases) EXPECT_EQ(c.result, c.expected);
}

TEST(WebText, OutsideTextDoesNothingInAPage) {
  EXPECT_EQ(EscapeForPage("<a href=\"x\">'$b' {c} \\{=exec('d')=}&"),
            "&lt;a href=&quot;x&quot;&gt;&#39;&#36;b&#39; &#123;c} &#92;&#123;=exec(&#39;d&#39;)=}&amp;");
}

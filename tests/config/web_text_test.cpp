#include "config/web_text.h"

#include <gtest/gtest.h>

#include "support/test_context.h"

class WebTextTest : public testing::Test, protected TestContext {};

TEST_F(WebTextTest, Substitutions) {
  struct Case {
    sstring result;
    const char* expected;
  };
  const Case cases[] = {
      {HtmlToPlainText(ctx, "a<br />b<pre>\nc</pre>"), "abc"},
      {EscapeAngleBrackets(ctx, "<b>&"), "&lt;b&gt;&"},
      {UrlEncodeToTempString(ctx, "a b\xE9"), "%61%20%62%E9"},
      {UrlEncodeSpecialChars(ctx, "a +\r\n\\\"\"\\#%&", false), "a%20+%0A%22\"%5c%23%&"},
      {UrlEncodeSpecialChars(ctx, "a +", true), "a%20%2B"},
      {UrlEncodeSpecialCharsAndQuotes(ctx, "it's +"), "it%27s%20%2B"},
      {UrlEncodeReservedChars(ctx, "\\ +<>'"), "XXX%20%2B%3C%3E'"},
      {EscapeDollars(ctx, "$a {b} {=c=}"), "\\$a {b} \\{=c=}"},
      {UnescapeBackslashes(ctx, "a\\n\\\\\\\"\\"), "a\n\\\"\\"},
      {CollapseDoubleBackslashes(ctx, "\\\\\\"), "\\\\"},
      {MakeLowercaseIdentifier(ctx, "Ab-1"), "ab_1"},
      {EncodeAsLowercaseToken(ctx, "Ab-1"), "ab2d1"},
      {MakeUnderscoreIdentifier("a.B"), "_a_B"},
      {MakeFileNameSafe("a:b/c.d"), "a_b_c.d"},
      {QuoteCommandLineArgument(ctx, ""), "\"\""},
      {QuoteCommandLineArgument(ctx, "a b"), "\"a b\""},
      {QuoteCommandLineArgument(ctx, "a\"#b"), "a%22%23b"},
  };
  for (const Case& c : cases) EXPECT_EQ(c.result, c.expected);
}

TEST_F(WebTextTest, OutsideTextDoesNothingInAPage) {
  EXPECT_STREQ(EscapeForPage(ctx, "<a href=\"x\">'$b' {c} \\{=exec('d')=}&"),
               "&lt;a href=&quot;x&quot;&gt;&#39;&#36;b&#39; {c} &#92;&#123;=exec(&#39;d&#39;)=}&amp;");
}

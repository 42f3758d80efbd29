/*
 * Checks the functions that turn text into page, address, identifier and command line form, mostly
 * by tables of input and expected output. What matters throughout is which characters are changed
 * and which must stay.
 */
#include "config/web_text.h"

#include <gtest/gtest.h>

TEST(WebText, Substitutions) {
  struct Case {
    std::string result;
    const char* expected;
  };
  // Backslashes are doubled in the literals: the second case passes three and expects two, as a
  // pair becomes one and the odd one stays.
  const Case cases[] = {
      {HtmlToPlainText("a<br />b<pre>\nc</pre>"), "abc"},
      {CollapseDoubleBackslashes("\\\\\\"), "\\\\"},
      {MakeUnderscoreIdentifier("a.B"), "_a_B"},
      {UrlEncode("a b\xE9"), "%61%20%62%E9"},
      {EscapeBracesAndDollar("$a {b} \\"), "\\$a \\{b\\} \\"},
      {UnescapeBackslashes("a\\n\\\\\\\"\\"), "a\n\\\""},
      {MakeLowercaseIdentifier("Ab-1"), "ab_1"},
      {EncodeAsLowercaseToken("Ab-1"), "ab2d1"},
      {QuoteCommandLineArgument(""), "\"\""},
      {QuoteCommandLineArgument("a b"), "\"a b\""},
      {QuoteCommandLineArgument("a\"#b"), "a%22%23b"},
  };
  for (const Case& c : cases) EXPECT_EQ(c.result, c.expected);
}

TEST(WebText, OutsideTextDoesNothingInAPage) {
  // No {= and no bare dollar may be left in the result. Closing braces can stay, since the opening
  // ones are replaced.
  EXPECT_EQ(EscapeForPage("<a href=\"x\">'$b' {c} \\{=exec('d')=}&"),
            "&lt;a href=&quot;x&quot;&gt;&#39;&#36;b&#39; &#123;c} &#92;&#123;=exec(&#39;d&#39;)=}&amp;");
}

TEST(WebText, NamesAreShownAsPeopleReadThem) {
  const std::pair<const char*, const char*> shown[] = {
      {"/%D1%81%d0%b0%D0%B4/caf%C3%A9", "/\u0441\u0430\u0434/caf\u00e9"},
      {"/a%20b%2Fc%25%C2%A0%E2%80%AE%E2%81%A6", "/a%20b%2Fc%25%C2%A0%E2%80%AE%E2%81%A6"},  // no letters, or invisible
      {"%D1%8", "%D1%8"},
      {"%D1/%81%ED%A0%80%C3\xA9%", "%D1/%81%ED%A0%80%C3\xA9%"},  // not whole, or no UTF-8
  };
  for (auto [address, text] : shown) EXPECT_EQ(DecodeLetters(address), text);

  // Break hints go after slashes and before signs such as dots, but not inside a character
  // reference. The Cyrillic name stays whole with its 12 characters, though it has 21 bytes.
  const std::pair<const char*, const char*> broken[] = {
      {"blocked using/zen.example.org a&b", "blocked using/<wbr>zen<wbr>.example<wbr>.org a&amp;b"},
      {"https://example.com/a/?b=1&c=<d>", "https://example<wbr>.com/<wbr>a/<wbr>?b<wbr>=1<wbr>&amp;c<wbr>=&lt;d&gt;"},
      {"/shop/tools/a.html", "/shop/tools/a.html"},
      {"/\u0441\u0430\u0434/\u0441\u0430\u0434/\u0441\u0430\u0434",
       "/\u0441\u0430\u0434/\u0441\u0430\u0434/\u0441\u0430\u0434"},
  };
  for (auto [name, page] : broken) EXPECT_EQ(EscapeNameForPage(name), page);
}

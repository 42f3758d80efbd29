/*
 * Checks that a search for many patterns at once reports the lowest index among those that occur.
 */
#include "logs/recognition/substring_matcher.h"

#include <gtest/gtest.h>

TEST(SubstringMatcher, TheFirstListedPatternWins) {
  SubstringMatcher matcher;
  for (const char* pattern : {"Googlebot-Image", "bot", "Googlebot", "~", "ot/", "AhrefsBot"}) matcher.Add(pattern);

  struct Case {
    const char* text;
    int pattern;
  };
  // "AhrefsBot/6.1" holds patterns 4 and 5, so 4 is due; "bot" does not match there, as case
  // counts.
  for (const Case& c : {Case{"Mozilla/5.0 (compatible; Googlebot/2.1)", 1}, Case{"Googlebot-Image/1.0", 0},
                        Case{"Googlebo", -1}, Case{"AhrefsBot", 5}, Case{"AhrefsBot/6.1", 4}, Case{"~", 3},
                        Case{"x~ot/", 3}, Case{"GOOGLEBOT", -1}, Case{"", -1}, Case{"b", -1}}) {
    EXPECT_EQ(matcher.Find(c.text), c.pattern) << c.text;
  }
}

/*
 * Splits query strings into options and writes each result as one line, or as ERROR if parsing
 * throws, so that good and bad queries fit into one table.
 */
#include "web/url_options.h"

#include <gtest/gtest.h>

#include "support/test_context.h"

TEST(UrlOptions, AreSplitBeforeTheyAreDecoded) {
  struct Case {
    const char* query;
    const char* options;  // name=value, each followed by ";"
  };
  // The escaped ampersand in f=a%26p%3Db belongs to the value, since decoding comes after
  // splitting. The form with dashes separates by plus signs. The short form view+site stands for
  // two options and refuses names with a slash or leading dots, even escaped ones.
  const Case cases[] = {
      {"", ""},
      {"dp=login&p=site", "dp=login;p=site;"},
      {"f=a%26p%3Db&a=x+y&b=", "f=a&p=b;a=x y;b=;"},
      {"-dp+login++-p+site%20a", "dp=login;p=site a;"},
      {"view+site", "profile=site;action=view_statistics;"},
      {"a=x&b", "ERROR"},
      {"-dp", "ERROR"},
      {"view", "ERROR"},
      {"view+..%2Fusers", "ERROR"},
      {"view+a/b", "ERROR"},
  };
  TestContext test;
  for (const Case& c : cases) {
    std::string options;
    try {
      for (const UrlOption& option : ParseUrlOptions(test.ctx, c.query))
        options += option.name + "=" + option.value + ";";
    } catch (const sstring&) {
      options = "ERROR";
    }
    EXPECT_EQ(options, c.options) << c.query;
  }
}

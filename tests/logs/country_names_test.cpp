/*
 * Checks the country names derived from the ending of a host name, first for hosts alone and then
 * for the hosts inside URLs.
 */
#include "logs/recognition/country_names.h"

#include <gtest/gtest.h>

#include "logs/item_texts.h"

TEST(CountryNames, HostsAndReferrers) {
  ItemTextsContext test;
  RunContext& ctx = test.ctx;

  struct Case {
    const char* text;
    const char* name;  // null: none
  };
  for (const Case& c : {Case{"www.example.DE", "Germany (de)"}, Case{"example.com", "Commercial (com)"},
                        Case{"x.info", "International (info)"}, Case{"x.na", "Namibia (na)"},
                        Case{"x.name", ".Name (name)"}, Case{"web.dev", ""}, Case{"shop.online", ""}, Case{"x.zz", ""},
                        Case{"x.", ""}, Case{"localhost", ""}, Case{"", ""}, Case{"10.0.0.1", "(ip_address)"}}) {
    EXPECT_EQ(CountryNameForCode(ctx, c.text, true, true), c.name) << c.text;
  }
  EXPECT_EQ(CountryNameForCode(ctx, "www.example.de", false, false), "Germany");
  // An address is described only with the last flag set; otherwise it yields an empty text, like
  // an unknown ending.
  EXPECT_EQ(CountryNameForCode(ctx, "10.0.0.1", true, false), "");
  EXPECT_EQ(CountryNameForCode(ctx, "2001:db8::7", true, true), "(ip_address)");

  // Only the host counts: the .de address in the query does not matter, nor does the port. Without
  // a slash after the host the text is no URL.
  for (const Case& c :
       {Case{"http://www.example.fr/a?b=http://x.de/", "France (fr)"}, Case{"https://example.de:8080/", "Germany (de)"},
        Case{"http://example.fr", "(not_an_url)"}, Case{"-", "(not_an_url)"}, Case{"(no_referrer)", "(no_referrer)"},
        Case{"http://localhost/", ""}}) {
    EXPECT_EQ(DescribeURLItem(ctx, c.text), c.name) << c.text;
  }
}

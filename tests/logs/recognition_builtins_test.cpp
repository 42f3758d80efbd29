/*
 * Runs short scripts that ask about browsers, search engines and addresses, and compares their
 * results as text. All of them share one context, so what a call leaves below `volatile` can be
 * read by a later script.
 */
#include <gtest/gtest.h>

#include <string>

#include "base/errors.h"
#include "logs/item_texts.h"
#include "script/interp/evaluate.h"
#include "support/shipped_data.h"

TEST(RecognitionBuiltins, AnswersStandBelowVolatile) {
  ItemTextsContext test;
  AddShippedData(test.ctx, "default/spiders");
  AddShippedData(test.ctx, "search_engines");

  struct Case {
    const char* script;
    const char* result;
  };
  // The order counts: the fourth script reads what the third one has stored, and the sixth shows
  // that a search without a match leaves "Bing" in place. In the phrase `+` and `%21` are decoded,
  // but `%zz` is no valid code and stays.
  for (const Case& c : {
           Case{"get_user_agent_info('Lynx/2.9'); volatile.browser_type . '|' . volatile.browser_version . "
                "'|' . volatile.web_browser . '|' . volatile.spider",
                "Lynx|2.9|Lynx/2.9|(no_spider)"},
           Case{"get_user_agent_info('Googlebot/2.1'); volatile.web_browser . '|' . volatile.spider",
                "(spider)|Googlebot"},
           Case{"get_search_engine_info('http://www.bing.com/search?q=Hello+World%21%zz')", "true"},
           Case{"volatile.search_engine . '|' . volatile.search_phrase", "Bing|Hello World!%zz"},
           Case{"get_search_engine_info('http://www.example.org/?q=x')", "false"},
           Case{"volatile.search_engine", "Bing"},
           Case{"query_geoip('10.1.2.3', 'range')", "unknown-unknown"},
       }) {
    EXPECT_EQ(GetCompiledCode(test.ctx, c.script).Text(test.ctx), c.result) << c.script;
  }
  // Upper and lower case matter: `range` has an answer above, `Range` is an error.
  EXPECT_THROW(GetCompiledCode(test.ctx, "query_geoip('10.1.2.3', 'Range')"), Error);
}

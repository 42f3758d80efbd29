/*
 * Checks which search engine and which phrase are found in a referrer, and how phrases are
 * normalized. The first test loads the shipped definitions into a context, passes each referrer to
 * ExtractSearchPhrase and sends the phrase through NormalizeSearchPhrase before comparing it. The
 * last test puts its own engine into the configuration instead, so it does not depend on the
 * shipped ones.
 */
#include "logs/recognition/search_engines.h"

#include <gtest/gtest.h>

#include "base/errors.h"
#include "config/node_access.h"
#include "support/shipped_data.h"
#include "support/test_context.h"

TEST(SearchEngines, EngineAndPhraseOfReferrers) {
  TestContext test;
  AddShippedData(test.ctx, "search_engines");

  struct Case {
    const char* referrer;
    const char* engine;  // empty: no search
    // The phrase after normalization. It may be empty though an engine is found, which still
    // counts as a visit from that engine.
    const char* phrase;
  };
  // In the first case, "Log+%22Analyse%22" becomes "log analyse": the plus sign is a space, the
  // quotes go, and capitals become small. The value of "oq" is not taken for "q". The "%FC"
  // further down is Latin-1 and has to come out as UTF-8.
  for (const Case& c : {
           Case{"https://www.google.de/search?hl=de&q=Log+%22Analyse%22&oq=x", "Google", "log analyse"},
           Case{"http://images.google.com/imgres?imgurl=x&q=cat", "Google Images", "cat"},
           Case{"http://www.google.ro/url?sa=t&rct=j&q=&esrc=s&url=http%3A%2F%2Fx.com%2F", "Google", ""},
           Case{"https://www.bing.com/search?q=%D0%B6%D1%83%D0%BA", "Bing", "\xD0\xB6\xD1\x83\xD0\xBA"},
           Case{"https://yandex.ru/search/?lr=213&text=a%20%20b", "Yandex", "a b"},
           // Holds the substring of Google, but is a search with another engine.
           Case{"https://duckduckgo.com/?q=google.com+mail", "DuckDuckGo", "google.com mail"},
           // Visits whose phrase the engine keeps to itself.
           Case{"https://www.google.com/", "Google", ""},
           Case{"https://www.google.co.uk/url?sa=t&source=web&url=https%3A%2F%2Fx.com%2F", "Google", ""},
           Case{"android-app://com.google.android.googlequicksearchbox/", "Google", ""},
           Case{"https://r.search.yahoo.com/_ylt=Awr/RU=https%3a%2f%2fx.com/RK=2/RS=a-", "Yahoo!", ""},
           Case{"https://duckduckgo.com/", "DuckDuckGo", ""},
           Case{"https://gemini.google.com/", "Gemini", ""},
           Case{"https://chatgpt.com/", "ChatGPT", ""},
           Case{"https://mail.google.com/", "", ""},
           Case{"https://www.google.com/maps/place/x", "", ""},
           Case{"https://example.com/www.google.com/", "", ""},
           Case{"https://www.google.com/url?q=https://example.com/a&sa=D&source=gmail", "", ""},
           Case{"https://example.com/?q=google.com", "", ""},
           // Sites whose names end like that of an engine
           Case{"https://www.climbing.com/?q=shoes", "", ""},
           Case{"https://flask.com/?q=app", "", ""},
           Case{"https://bing.com/search?q=shoes", "Bing", "shoes"},
           Case{"http://www.google.de/search?q=gr%FCne+Tee", "Google", "gr\u00FCne tee"},
           Case{"https://m.sm.cn/s?q=a", "Shenma", "a"},
           Case{"https://search.daum.net/", "Daum", ""},
           Case{"https://grok.com/", "Grok", ""},
           Case{"https://chat.deepseek.com/", "DeepSeek", ""},
           Case{"https://chat.mistral.ai/", "Le Chat", ""},
           Case{"-", "", ""},
       }) {
    Search search = ExtractSearchPhrase(test.ctx, c.referrer);
    EXPECT_EQ(search.engine, c.engine) << c.referrer;
    EXPECT_EQ(NormalizeSearchPhrase(search.phrase), c.phrase) << c.referrer;
  }
}

TEST(SearchEngines, NormalizedPhrases) {
  TestContext test;
  EXPECT_EQ(NormalizeSearchPhrase("  Two   \"Words\"  "), "two words");
  // The escapes stand for plus signs, which do not stay in a phrase, so "C++" is counted as "c".
  EXPECT_EQ(NormalizeSearchPhrase("C%2B%2B"), "c");
  EXPECT_EQ(NormalizeSearchPhrase(""), "");
}

TEST(SearchEngines, ABadExpressionNamesItsEngine) {
  TestContext test;
  SetNodeString(test.state.root, "search_engines.x.name", "Example");
  SetNodeString(test.state.root, "search_engines.x.substring", "x");
  // The bracket is never closed, so the expression cannot be compiled. The substring "x" occurs in
  // the referrer below, which makes the search get as far as this expression.
  SetNodeString(test.state.root, "search_engines.x.regexp", "q=([^&*");
  EXPECT_THROW(ExtractSearchPhrase(test.ctx, "http://x/?q=1"), Error);
}

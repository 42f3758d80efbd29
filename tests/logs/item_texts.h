/*
 * Gives tests a context in which a missing log value has a readable text, by writing such texts
 * into the fallback language when the context is made.
 */
#pragma once

#include <string>

#include "config/node_access.h"
#include "support/test_context.h"

// A context whose language module has the texts for missing values: "(no_spider)" and so on.
class ItemTextsContext : public TestContext {
 public:
  ItemTextsContext() {
    for (const char* name : {"no_referrer", "not_an_url", "no_search_engine", "no_search_phrase", "no_file_type",
                             "no_spider", "spider", "no_worm", "ip_address", "not_an_ip", "unknown_browser",
                             "unknown_os", "unspecified_browser", "unspecified_os", "screen_info"}) {
      SetText("item_descriptions.", name);
    }
    for (const char* name : {"unknown_country", "unknown_region", "unknown_city", "unknown_domain", "unknown_isp",
                             "unknown_organization"}) {
      SetText("geoip.", name);
    }
  }

 private:
  // The text is the name itself in parentheses, so a test sees which one was chosen:
  // lang_stats.geoip.unknown_city holds (unknown_city).
  void SetText(const char* group, const char* name) {
    SetNodeString(state.fallbackLanguage, std::string("lang_stats.") + group + name, std::string("(") + name + ")");
  }
};

#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "base/regexp.h"
#include "config/run_context.h"
#include "logs/recognition/geoip.h"
#include "logs/recognition/item_descriptions.h"
#include "logs/recognition/substring_matcher.h"
#include "logs/recognition/text_cache.h"
#include "logs/recognition/user_agent.h"

// The entries of spiders.cfg or worms.cfg.
struct LabelledSubstrings {
  SubstringMatcher substrings;
  std::vector<sstring> labels;
};

struct SearchEngine {
  sstring name;
  std::string substring;
  Regexp expression;
  sstring phraseCharset;  // of the phrase in the URL, when it is not UTF-8
};

struct SearchEngineList {
  SubstringMatcher substrings;
  std::vector<SearchEngine> engines;
  RegexpMatch match;
};

struct GeoIPTag;
struct GeoIPCloser {
  void operator()(GeoIPTag* database) const;
};
struct GeoIPDatabase {
  std::unique_ptr<GeoIPTag, GeoIPCloser> handle;
  bool unavailable = false;  // there is no file for it; it is not looked for again
};

// What the recognisers keep for each context: their lists, read on first use, and what they found.
struct RecognitionState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Recognition;
  explicit RecognitionState() {}

  std::unique_ptr<ItemDescriptions> descriptions;
  std::unique_ptr<LabelledSubstrings> spiders;
  std::unique_ptr<LabelledSubstrings> worms;
  std::unique_ptr<SearchEngineList> searchEngines;
  TextCache<UserAgent> userAgents{20000};

  GeoIPDatabase cities;
  TextCache<GeoLocation> locations{20000};
  std::unique_ptr<GeoLocation> unknownLocation;
  std::array<GeoIPDatabase, 3> nameDatabases;  // by GeoName
  std::array<TextCache<sstring>, 3> geoNames{TextCache<sstring>(20000), TextCache<sstring>(20000),
                                             TextCache<sstring>(20000)};
};

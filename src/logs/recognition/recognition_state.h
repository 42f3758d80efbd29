#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/regexp.h"
#include "config/run_context.h"
#include "logs/recognition/geoip.h"
#include "logs/recognition/item_descriptions.h"
#include "logs/recognition/places.h"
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

// What the recognisers keep for each context: their lists, read on first use, and what they found.
struct RecognitionState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Recognition;

  std::unique_ptr<ItemDescriptions> descriptions;
  std::unique_ptr<LabelledSubstrings> spiders;
  std::unique_ptr<LabelledSubstrings> worms;
  std::unique_ptr<SearchEngineList> searchEngines;
  TextCache<UserAgent> userAgents{20000};

  // Unset until somebody asks for them, null where there is no file.
  std::optional<std::unique_ptr<const PlaceData>> places;
  std::array<std::optional<GeoIPHandle>, 3> nameDatabases;  // by GeoName
  TextCache<GeoLocation> describedPlaces{20000};            // by what the data calls them
  std::unique_ptr<GeoLocation> unknownLocation, notAnAddress;
  std::array<TextCache<sstring>, 3> geoNames{TextCache<sstring>(1000), TextCache<sstring>(1000),
                                             TextCache<sstring>(1000)};
};

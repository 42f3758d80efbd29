#pragma once

#include <array>

#include "base/sstring.h"

class RunContext;

// The texts of the language module that stand in the database where a log entry has no value to
// offer ("unknown browser", "not an IP address"); read once for each context.
struct ItemDescriptions {
  sstring noReferrer;
  sstring notAnUrl;
  sstring noSearchEngine;
  sstring noSearchPhrase;
  sstring noFileType;
  sstring noSpider;
  sstring spider;
  sstring noWorm;
  sstring ipAddress;
  sstring notAnIp;
  sstring unknownBrowser;
  sstring unknownOs;
  sstring unspecifiedBrowser;
  sstring unspecifiedOs;
  sstring screenInfo;
  std::array<sstring, 33> screenDepth;  // by bits for each pixel; empty where there is no text

  sstring unknownCountry;
  sstring unknownRegion;
  sstring unknownCity;
  sstring unknownDomain;
  sstring unknownIsp;
  sstring unknownOrganization;
};
const ItemDescriptions& GetItemDescriptions(RunContext& ctx);

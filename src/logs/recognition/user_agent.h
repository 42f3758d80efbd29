#pragma once

#include <string_view>

#include "base/sstring.h"

class RunContext;

// What the user agent of a web log entry tells about the visitor.
struct UserAgent {
  sstring browserType;
  sstring browserVersion;
  sstring operatingSystem;
  sstring systemWithLevels;  // the same for a field with "/" as its divider: "Android/15" for "Android 15"
  sstring spider;  // label of the robot, or the text for "no spider"
  bool isSpider = false;
  sstring webBrowser;  // as reports show it: "Firefox/25.0"; one common text for all robots
};

// Analysed once for each text; the result lives until the next call.
const UserAgent& ParseUserAgent(RunContext& ctx, std::string_view agent);

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "foundation/sstring.h"

class RunContext;

// One option that a request names in its URL. It is data: who may set it is decided by whoever applies it.
struct UrlOption {
  std::string name;
  std::string value;
};

// The options in the query string of a URL, in one of its three forms: "dp=login&p=site", as forms send it;
// "-dp+login+-p+site", the words of a command line; "view+site", the statistics of a profile. Names and values are
// decoded here, once. Raises when an option has no value.
std::vector<UrlOption> ParseUrlOptions(RunContext& ctx, std::string_view query);

// Raises when the name could lead out of the directory of the profiles.
void ValidateProfileName(RunContext& ctx, std::string_view name);

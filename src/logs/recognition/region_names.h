#pragma once

#include <string_view>

// The name of a province or state from its country ("DE") and its two-character FIPS code ("02"), or null.
const char* FindRegionName(std::string_view countryCode, std::string_view regionCode);

#pragma once

#include <string_view>
#include <vector>

#include "base/sstring.h"

class RunContext;

// Where a numeric IP address is and whom it belongs to, from the databases that the system or the user has put there.
// Without one, or for an unknown address, the texts say so; `isWanted` is false when the profile has switched look-ups
// off, and that is the same as no database.

struct GeoLocation {
  sstring country;
  sstring region;
  sstring city;
  sstring location;  // "country/region/city", or "country/city" without a region
};
// The result lives until the next call.
const GeoLocation& LookUpLocation(RunContext& ctx, std::string_view address, bool isWanted);

// The fields among country, region and city that the data on places has now.
std::vector<const char*> GetKnownPlaceFields();

enum class GeoName { Domain, Isp, Organization };
// The name lives until the next call with the same kind.
const char* LookUpGeoName(RunContext& ctx, GeoName kind, std::string_view address, bool isWanted);

// The network that the address belongs to, "10.1.0.0-10.1.255.255", or "unknown-unknown".
sstring LookUpNetworkRange(RunContext& ctx, const char* address, bool isWanted);

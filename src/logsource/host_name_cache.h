#pragma once

#include <string_view>

#include "foundation/sstring.h"

class RunContext;

// The host names that were found for IPv4 addresses, so that each address is asked for only once in a run.

// Null when the address has not been looked up. An address without a name has itself as its name.
const sstring* LookUpCachedHostName(RunContext& ctx, std::string_view address);
void StoreCachedHostName(RunContext& ctx, std::string_view address, const sstring& hostName);

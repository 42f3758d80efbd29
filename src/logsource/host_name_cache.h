#pragma once

#include <string_view>

#include "foundation/sstring.h"

class RunContext;

// The host names that were found for IPv4 addresses, so that each address is asked for only once in a run.

// Null when the address has not been looked up. An address without a name has itself as its name.
const sstring* LookUpCachedHostName(RunContext& ctx, std::string_view address);
void StoreCachedHostName(RunContext& ctx, std::string_view address, const sstring& hostName);

// How reports show a host: an address that was looked up by its name, if the profile asks for names
// ("network.look_up_ip_numbers"). Everything else as it is.
sstring LookUpHostNameIfEnabled(RunContext& ctx, const char* host);

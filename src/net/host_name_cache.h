#pragma once

#include <string_view>

#include "base/sstring.h"

class Profile;
class RunContext;

// The host names that were found for IPv4 addresses, so that each address is asked for only once. With the option
// "network.ip_numbers_cache_file" of the profile later runs know them, too.

// Null when the address has not been looked up. An address without a name has itself as its name.
const sstring* LookUpCachedHostName(RunContext& ctx, const Profile& profile, std::string_view address);
// What is not certain, because nobody answered, holds for this run only.
void StoreCachedHostName(RunContext& ctx, const Profile& profile, std::string_view address, const std::string& hostName,
                         bool isCertain = true);
// Writes the cache file, if there is to be one.
void SaveCachedHostNames(RunContext& ctx, const Profile& profile);

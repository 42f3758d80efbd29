#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "base/sstring.h"
#include "config/run_context.h"

class Profile;

// The host names that were found for IPv4 addresses, so that each address is asked for only once. With the option
// "network.ip_numbers_cache_file" of the profile later runs know them, too.

// Whether the profile wants names in place of addresses.
bool WantsHostNames(const Profile& profile);

// Null when the address has not been looked up. An address without a name has itself as its name.
const sstring* LookUpCachedHostName(const Profile& profile, std::string_view address);
// What is not certain, because nobody answered, holds for this run only.
void StoreCachedHostName(const Profile& profile, std::string_view address, const std::string& hostName,
                         bool isCertain = true);
// Writes the cache file, if there is to be one.
void SaveCachedHostNames(const Profile& profile);

struct CachedHostName {
  sstring name;
  bool isCertain;
};
using HostNames = std::unordered_map<uint32_t, CachedHostName>;  // by the number of the address

struct HostNameState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::HostNames;

  std::optional<HostNames> names;  // read from the cache file when first needed
};

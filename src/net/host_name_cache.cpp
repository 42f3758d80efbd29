#include "net/host_name_cache.h"

#include <algorithm>

#include "base/files.h"
#include "base/ip_address.h"
#include "config/hooks.h"
#include "config/installation.h"
#include "config/profile.h"

// More addresses than that start a new cache, so that it never grows with the log.
constexpr size_t mostAddresses = 1000000;

// Empty when there is to be none.
static sstring GetCacheFile(const Profile& profile) {
  std::string path(profile.GetOption("network.ip_numbers_cache_file"));
  return path.empty() || path.starts_with('/') ? path : GetLogAnalysisInfoDirectory() + path;
}

// The file has a line "address name" for each. People may have edited it: other lines are left out.
static void ReadCacheFile(const Profile& profile, HostNames& names) {
  sstring path = GetCacheFile(profile);
  if (path.empty() || !FileExists(path)) return;
  std::string text = ReadWholeFile(path);
  std::string_view rest = text;
  while (!rest.empty()) {
    std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    size_t blank = std::min(line.find(' '), line.size());
    std::string_view address = line.substr(0, blank), name = line.substr(std::min(blank + 1, line.size()));
    bool isName = !name.empty() && std::all_of(name.begin(), name.end(), [](char c) { return c > ' ' && c <= '~'; });
    if (isName && IsNumericIPAddress(address))
      names.insert_or_assign(IPStringToNumber(address), CachedHostName{std::string(name), true});
  }
}

static HostNames& GetHostNames(const Profile& profile) {
  auto& names = profile.GetContext().State<HostNameState>().names;
  if (!names) {
    names.emplace();
    ReadCacheFile(profile, *names);
  }
  return *names;
}

const sstring* LookUpCachedHostName(const Profile& profile, std::string_view address) {
  HostNames& names = GetHostNames(profile);
  auto found = names.find(IPStringToNumber(address));
  return found == names.end() ? nullptr : &found->second.name;
}

void StoreCachedHostName(const Profile& profile, std::string_view address, const std::string& hostName,
                         bool isCertain) {
  HostNames& names = GetHostNames(profile);
  if (names.size() >= mostAddresses) names.clear();
  names.insert_or_assign(IPStringToNumber(address), CachedHostName{hostName, isCertain});
}

void SaveCachedHostNames(const Profile& profile) {
  sstring path = GetCacheFile(profile);
  if (path.empty()) return;
  std::string text;
  for (auto& [number, host] : GetHostNames(profile)) {
    if (host.isCertain) text.append(NumberToIPString(number)).append(" ").append(host.name).append("\n");
  }
  WriteTemporaryFile(text, path);
}

bool WantsHostNames(const Profile& profile) {
  return profile.GetOptionBool("network.look_up_ip_numbers", false) &&
         !profile.GetOptionBool("never_look_up_ip_numbers", false);
}

// How reports show a host: an address that was looked up by its name, if the current profile asks for names.
static std::string LookUpHostNameIfEnabled(RunContext& ctx, std::string_view host) {
  const Profile* profile = IsNumericIPAddress(host) ? FindCurrentProfile(ctx) : nullptr;
  if (!profile || !WantsHostNames(*profile)) return std::string(host);
  const std::string* name = LookUpCachedHostName(*profile, host);
  return name ? *name : std::string(host);
}

static const bool hooksRegistered = [] {
  hooks.hostNameForDisplay = LookUpHostNameIfEnabled;
  return true;
}();

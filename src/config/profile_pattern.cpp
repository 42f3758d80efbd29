/*
 * Reads a profile option as a wildcard and finds the names under "profiles" that fit one.
 * FindProfiles walks the nodes in their order, then asks IsMerged about each name it kept to
 * settle what comes last.
 */
#include "config/profile_pattern.h"

#include <algorithm>

#include "base/errors.h"
#include "base/regexp.h"
#include "config/config_node.h"
#include "config/process_state.h"
#include "config/profile.h"

sstring GetProfilePattern(const sstring& profile) {
  constexpr std::string_view prefix = "pattern:";
  if (profile.starts_with(prefix)) return profile.substr(prefix.size());
  // "web*" comes back whole, "web" as "". Behind "pattern:" the rest counts even without a
  // wildcard character.
  return profile.find_first_of("*?") == profile.npos ? "" : profile;
}

static bool IsMerged(ConfigNode* profiles, const sstring& name) {
  try {
    return GetProfile(profiles->FindSubnode(name)).IsMerged();
  } catch (const Error&) {  // what is done for the profile says what is wrong with it
    return false;
  }
}

std::vector<sstring> FindProfiles(RunContext& ctx, std::string_view wildcard) {
  const Regexp expression = CompileRegexp(WildcardToRegexp(wildcard, true));
  ConfigNode* profiles = ctx.processState.profiles;
  std::vector<sstring> names;
  for (ConfigNode* profile : profiles->Subnodes()) {
    const std::string_view name = profile->GetName();
    if (name != "default_profile" && expression.Matches(name)) names.emplace_back(name);
  }
  // Stable, so that both groups keep the order of the nodes.
  std::stable_partition(names.begin(), names.end(), [&](const sstring& name) { return !IsMerged(profiles, name); });
  return names;
}

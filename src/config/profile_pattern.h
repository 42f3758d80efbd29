#pragma once

#include <string_view>
#include <vector>

#include "base/sstring.h"

class RunContext;

// The wildcard pattern of a profile option that selects several profiles: of "*" and "pattern:web*". "" for a name.
sstring GetProfilePattern(const sstring& profile);

// The names that fit a wildcard. Merged ones come last: they get the entries that the others have by then.
std::vector<sstring> FindProfiles(RunContext& ctx, std::string_view wildcard);

#pragma once

#include <vector>

#include "base/sstring.h"

class RunContext;

// When "-p" gives "*" or "pattern:..." in the arguments (without the program's name): runs the program once for
// each profile that matches and then raises the orderly end of the run. Otherwise returns.
void RunForMatchingProfiles(RunContext& ctx, const std::vector<sstring>& arguments);

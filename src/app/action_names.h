#pragma once

#include <string>
#include <vector>

class RunContext;

// Replaces the abbreviation or old name in the option "action" by the full name. Raises when no action has the
// name; without an action there is nothing to do.
void ExpandActionName(RunContext& ctx);
// Raises when words of a command line name an action that does not exist.
void CheckActionName(RunContext& ctx, const std::vector<std::string>& words);

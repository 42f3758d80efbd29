#pragma once

#include <string_view>

class ConfigNode;
class RunContext;

// Actions that are data: each node of the group "actions" has a script whose value is printed.

// The action of this name or shortcut, or null.
ConfigNode* FindConfiguredAction(RunContext& ctx, std::string_view name);
// Raises when the action cannot run here or a required parameter is missing.
void RunConfiguredAction(RunContext& ctx, ConfigNode* action);

#pragma once

class ConfigNode;
class RunContext;

// Actions that are data: each node of the group "actions" has a script whose value is printed.

// Raises when the action cannot run here or a required parameter is missing.
void RunConfiguredAction(RunContext& ctx, ConfigNode* action);

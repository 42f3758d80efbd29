#pragma once

class RunContext;

// Replaces the abbreviation or old name in the option "action" by the full name. Raises when no action has the
// name; without an action there is nothing to do.
void ExpandActionName(RunContext& ctx);

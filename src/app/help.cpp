#include "app/help.h"

#include <iomanip>
#include <iostream>

#include "app/actions.h"
#include "app/configured_actions.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/evaluate.h"

// The short name of an action, or "" when the program has no such action.
static std::string GetShortName(RunContext& ctx, std::string_view name) {
  if (const BuiltinAction* action = FindBuiltinAction(name)) {
    return std::string(action->otherNames.substr(0, action->otherNames.find(' ')));
  }
  ConfigNode* action = FindConfiguredAction(ctx, name);
  return action ? GetNodeString(ctx, action, "shortcut") : "";
}

void PrintHelp(RunContext& ctx) {
  std::cout << EvaluateToTempString(ctx, "$lang_messages.COMMAND_LINE_HELP");
  ConfigNode* descriptions = ctx.processState.root->GetSubnodeByPath(ctx, "lang_admin.actions", IfMissing::Raise);
  for (ConfigNode* description : descriptions->Subnodes(ctx)) {
    const std::string name = description->GetName();
    const std::string shortName = GetShortName(ctx, name);
    if (shortName.empty()) continue;
    std::cout << "  " << std::left << std::setw(34) << name + " (" + shortName + ")" << description->GetStringValue(ctx)
              << "\n";
  }
}

#include "app/configured_actions.h"

#include <cstdio>

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/errors.h"
#include "script/interp/evaluate.h"
#include "web/web_state.h"

ConfigNode* FindConfiguredAction(RunContext& ctx, std::string_view name) {
  ConfigNode* actions = ctx.processState.root->GetSubnodeByPath(ctx, "actions", IfMissing::Raise);
  // By name first: that reads one file, the shortcuts are in all of them.
  for (ConfigNode* action : actions->Subnodes(ctx)) {
    if (name == action->GetName()) return action;
  }
  for (ConfigNode* action : actions->Subnodes(ctx)) {
    ConfigNode* shortcut = action->FindSubnode(ctx, "shortcut");
    if (shortcut && name == shortcut->GetStringValue(ctx)) return action;
  }
  return nullptr;
}

static bool IsTrue(RunContext& ctx, ConfigNode* node, std::string_view option) {
  ConfigNode* value = node->FindSubnode(ctx, option);
  return value && value->GetBoolValue(ctx);
}

static void CheckParameters(RunContext& ctx, ConfigNode* action) {
  ConfigNode* parameters = action->FindSubnode(ctx, "parameters");
  if (!parameters) return;
  for (ConfigNode* parameter : parameters->Subnodes(ctx)) {
    if (!IsTrue(ctx, parameter, "required")) continue;
    const sstring value = GetNodeString(ctx, ctx.processState.actionParameters, parameter->GetName());
    if (value == "(unspecified)") {
      RaiseText(ctx, sstring("The -") + GetNodeString(ctx, parameter, "shortcut") + " (" + parameter->GetName() +
                         ") parameter is required, for the " + action->GetName() + " action");
    }
  }
}

void RunConfiguredAction(RunContext& ctx, ConfigNode* action) {
  const sstring name = action->GetName();
  if (IsTrue(ctx, action, "command_line_only") && ctx.State<WebState>().cgiRequest) {
    RaiseText(ctx, "The action " + name + " can only be used from the command line");
  }
  if (IsTrue(ctx, action, "requires_profile") && !ctx.processState.profile) {
    RaiseText(ctx, "This action (" + name + ") requires a profile to be specified with -p");
  }
  CheckParameters(ctx, action);

  CompileNodeByPath(ctx, "lib.action");
  Value result = GetCompiledCode(ctx, action->GetSubnodeByPath(ctx, "expression", IfMissing::Raise));
  std::string_view text = result.Text(ctx);
  fwrite(text.data(), 1, text.size(), stdout);
}

#include "app/configured_actions.h"

#include <cstdio>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/evaluate.h"
#include "web/web_state.h"

static void CheckParameters(RunContext& ctx, ConfigNode* action) {
  ConfigNode* parameters = action->FindSubnode(ctx, "parameters");
  if (!parameters) return;
  for (ConfigNode* parameter : parameters->Subnodes(ctx)) {
    if (!OptionBool(ctx, parameter, "required", false)) continue;
    const sstring value = GetNodeString(ctx, ctx.processState.actionParameters, parameter->GetName());
    if (value == "(unspecified)") {
      throw PlainError(sstring("The -") + GetNodeString(ctx, parameter, "shortcut") + " (" + parameter->GetName() +
                       ") parameter is required, for the " + action->GetName() + " action");
    }
  }
}

void RunConfiguredAction(RunContext& ctx, ConfigNode* action) {
  const sstring name = action->GetName();
  if (OptionBool(ctx, action, "command_line_only", false) && ctx.State<WebState>().request) {
    throw PlainError("The action " + name + " can only be used from the command line");
  }
  if (OptionBool(ctx, action, "requires_profile", false) && !ctx.processState.profile) {
    throw PlainError("This action (" + name + ") requires a profile to be specified with -p");
  }
  CheckParameters(ctx, action);

  CompileNodeByPath(ctx, "lib.action");
  Value result = GetCompiledCode(ctx, action->GetSubnodeByPath(ctx, "expression", IfMissing::Raise));
  std::string_view text = result.Text(ctx);
  fwrite(text.data(), 1, text.size(), stdout);
}

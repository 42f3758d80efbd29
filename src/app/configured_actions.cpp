/*
 * Runs the script of an action node and prints its value. The conditions of the node are checked
 * first, so a refused action has run nothing and printed nothing. A mail error is raised only
 * after the printing, so the output is there even when the action fails.
 */
#include "app/configured_actions.h"

#include <cstdio>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/evaluate.h"
#include "web/web_state.h"

static void CheckParameters(RunContext& ctx, ConfigNode* action) {
  ConfigNode* parameters = action->FindSubnode("parameters");
  if (!parameters) return;
  for (ConfigNode* parameter : parameters->Subnodes()) {
    if (!OptionBool(parameter, "required", false)) continue;
    const sstring value = GetNodeString(ctx.processState.actionParameters, parameter->GetName());
    // Only this marker counts as missing; an empty value passes.
    if (value == "(unspecified)") {
      throw PlainError(sstring("The -") + GetNodeString(parameter, "shortcut") + " (" + parameter->GetName() +
                       ") parameter is required, for the " + action->GetName() + " action");
    }
  }
}

void RunConfiguredAction(RunContext& ctx, ConfigNode* action) {
  const sstring name = action->GetName();
  // A request in the web state means that the action was called through the web server.
  if (OptionBool(action, "command_line_only", false) && ctx.State<WebState>().request) {
    throw PlainError("The action " + name + " can only be used from the command line");
  }
  if (OptionBool(action, "requires_profile", false) && !ctx.processState.profile) {
    throw PlainError("This action (" + name + ") requires a profile to be specified with -p");
  }
  CheckParameters(ctx, action);

  CompileNodeByPath(ctx, "lib.action");
  Value result = GetCompiledCode(action->GetSubnodeByPath("expression", IfMissing::Raise));
  std::string_view text = result.Text(ctx);
  // Written by length and not as a format, so percent signs and zero bytes in the text come out
  // unchanged.
  fwrite(text.data(), 1, text.size(), stdout);
  // Behind a send_email that failed the script went on. It empties the variable when it has done something about that.
  const std::string_view mailError = OptionText(ctx.processState.volatileNode, "send_email_error_message");
  if (!mailError.empty()) throw Error("$lang_messages.ERROR_MAIL_OF_SCRIPT", {mailError});
}

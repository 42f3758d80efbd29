/*
 * Looks up the action that a command line names, first among the built-in ones and then among the
 * configured ones. CheckActionName works on the plain words, while ExpandActionName rewrites the
 * option in the command line node. Both accept "web_server" apart from the two lists.
 */
#include "app/action_names.h"

#include "app/actions.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/options.h"
#include "config/process_state.h"
#include "config/run_context.h"

void CheckActionName(RunContext& ctx, const std::vector<std::string>& words) {
  // Words are pairs of option and value, hence the step of two. A last word without a partner is
  // not looked at.
  for (size_t i = 0; i + 1 < words.size(); i += 2) {
    // One leading dash is dropped: "-action" matches directly, other words are looked up as
    // shortcuts.
    const std::string option = words[i].substr(words[i].starts_with('-') ? 1 : 0);
    if (option != "action" && GetOptionPathFromShortcut(ctx, option) != "command_line.action") continue;
    const std::string& name = words[i + 1];
    if (name != "web_server" && !FindBuiltinAction(name) && !FindConfiguredAction(ctx, name))
      throw Error("$lang_messages.ERROR_ACTION", {name});
  }
}

void ExpandActionName(RunContext& ctx) {
  ConfigNode* commandLine = ctx.processState.commandLine;
  const std::string name = GetNodeString(commandLine, "action");
  if (name == "web_server") {  // another way to write "-ws true"
    SetNodeBool(commandLine, "web_server", true);
    SetNodeString(commandLine, "action", "");
    return;
  }
  if (name.empty()) return;
  if (const BuiltinAction* action = FindBuiltinAction(name)) {
    // Stores the full name, so "bd" becomes "build_database" for whoever reads the option later.
    SetNodeString(commandLine, "action", action->name);
  } else if (ConfigNode* configured = FindConfiguredAction(ctx, name)) {
    SetNodeString(commandLine, "action", configured->GetName());
  } else {
    throw Error("$lang_messages.ERROR_ACTION", {name});
  }
}

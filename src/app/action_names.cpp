#include "app/action_names.h"

#include "app/actions.h"
#include "config/node_access.h"
#include "config/options.h"
#include "config/process_state.h"
#include "foundation/errors.h"

namespace {

// Older names of actions that are data: a shortcut holds only one.
struct OldName {
  std::string_view given;
  const char* name;
};
constexpr OldName oldNames[] = {
    {"viewstatistics", "view_statistics"},
    {"browsedatabase", "view_statistics"},
    {"browselog", "view_statistics"},
    {"c61d", "convert_61_database"},
    {"convert61database", "convert_61_database"},
    {"cc", "convert_configurations"},
};

}  // namespace

static std::string ReplaceOldName(std::string name) {
  for (const OldName& old : oldNames) {
    if (name == old.given) name = old.name;
  }
  return name;
}

void CheckActionName(RunContext& ctx, const std::vector<std::string>& words) {
  for (size_t i = 0; i + 1 < words.size(); i += 2) {
    const std::string option = words[i].substr(words[i].starts_with('-') ? 1 : 0);
    if (option != "action" && GetOptionPathFromShortcut(ctx, option) != "command_line.action") continue;
    const std::string name = ReplaceOldName(words[i + 1]);
    if (name != "web_server" && !FindBuiltinAction(name) && !FindConfiguredAction(ctx, name))
      RaiseMessage(ctx, "$lang_messages.ERROR_ACTION", {words[i + 1]});
  }
}

void ExpandActionName(RunContext& ctx) {
  ConfigNode* commandLine = ctx.processState.commandLine;
  sstring name = GetNodeString(ctx, commandLine, "action");
  if (name == "web_server") {  // another way to write "-ws true"
    SetNodeBool(ctx, commandLine, "web_server", true);
    SetNodeString(ctx, commandLine, "action", "");
    return;
  }
  if (name.empty()) return;
  name = ReplaceOldName(name);
  SetNodeString(ctx, commandLine, "action", name);
  if (const BuiltinAction* action = FindBuiltinAction(name)) {
    SetNodeString(ctx, commandLine, "action", action->name);
  } else if (!FindConfiguredAction(ctx, name)) {
    RaiseMessage(ctx, "$lang_messages.ERROR_ACTION", {name});
  }
}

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

void ExpandActionName(RunContext& ctx) {
  ConfigNode* commandLine = ctx.processState.commandLine;
  sstring name = GetNodeString(ctx, commandLine, "action");
  if (name == "web_server") {  // another way to write "-ws true"
    SetNodeBool(ctx, commandLine, "web_server", true);
    SetNodeString(ctx, commandLine, "action", "");
    return;
  }
  if (name.empty()) return;
  for (const OldName& old : oldNames) {
    if (name == old.given) name = old.name;
  }
  SetNodeString(ctx, commandLine, "action", name);
  if (const BuiltinAction* action = FindBuiltinAction(name)) {
    SetNodeString(ctx, commandLine, "action", action->name);
  } else if (!FindConfiguredAction(ctx, name)) {
    RaiseMessage(ctx, "$lang_messages.ERROR_ACTION", {name});
  }
}

/*
 * Builds the command line help from texts in the configuration. PrintHelp makes three lists, of
 * first steps, options and actions, and stores them as message parameters before the help message
 * is expanded, as that message takes them in. Entries tied to an action that does not exist are
 * left out.
 */
#include "app/help.h"

#include <iostream>

#include "app/actions.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/options.h"
#include "config/process_state.h"
#include "script/interp/evaluate.h"

namespace {

bool HasAction(RunContext& ctx, std::string_view name) {
  return FindBuiltinAction(name) || FindConfiguredAction(ctx, name);
}

std::string GetShortName(RunContext& ctx, std::string_view name) {
  const BuiltinAction* action = FindBuiltinAction(name);
  const std::string names(action ? action->otherNames : OptionText(FindConfiguredAction(ctx, name), "shortcut"));
  // Only the first of several names separated by spaces: "ab cd" gives "ab". Without a space the
  // whole text stays.
  return names.substr(0, names.find(' '));
}

const std::vector<ConfigNode*>& GetTexts(RunContext& ctx, const char* group) {
  return ctx.processState.root->GetSubnodeByPath(group, IfMissing::Raise)->Subnodes();
}

std::string MakeLine(std::string name, size_t width, const char* text) {
  // A name that fills the column puts its text on the next line, indented to the same place as the
  // others. At width 15, "-d {pathname}" with 13 characters is padded; one of 15 would touch its
  // text.
  if (name.size() >= width)
    name += "\n  " + std::string(width, ' ');
  else
    name.resize(width, ' ');
  return "  " + name + text + "\n";
}

// The first three things that the program can do for a new user
std::string ListFirstSteps(RunContext& ctx) {
  std::string list;
  int steps = 0;
  for (ConfigNode* step : GetTexts(ctx, "lang_admin.help.first_steps")) {
    // Steps without their action do not count towards the three, so later ones move up.
    if (steps == 3 || !HasAction(ctx, step->GetName())) continue;
    list.append("  ").append(GetNodeString(step, "command"));
    list.append("\n      ").append(GetNodeString(step, "text")).append("\n");
    steps++;
  }
  return list;
}

std::string ListOptions(RunContext& ctx) {
  std::string list;
  for (ConfigNode* option : GetTexts(ctx, "lang_admin.help.options")) {
    ConfigNode* action = option->FindSubnode("action");
    // An option that names no action is always listed.
    if (action && !HasAction(ctx, action->GetText())) continue;
    const std::string name = std::string("-") + option->GetName() + " " + GetNodeString(option, "argument");
    list += MakeLine(name, 15, GetNodeString(option, "text"));
  }
  return list;
}

std::string MakeActionLine(RunContext& ctx, const std::string& name, const char* text) {
  const std::string shortName = GetShortName(ctx, name);
  return MakeLine(shortName.empty() ? name : name + " (" + shortName + ")", 34, text);
}

// Those that users have added come last, by their names.
std::string ListActions(RunContext& ctx) {
  std::string list;
  ConfigNode* texts = ctx.processState.root->GetSubnodeByPath("lang_admin.actions", IfMissing::Raise);
  for (ConfigNode* action : texts->Subnodes()) {
    if (HasAction(ctx, action->GetName())) list += MakeActionLine(ctx, action->GetName(), action->GetStringValue());
  }
  for (ConfigNode* action : GetTexts(ctx, "actions")) {
    // Those with a text were listed above already.
    if (!texts->FindSubnode(action->GetName())) list += MakeActionLine(ctx, action->GetName(), "");
  }
  return list;
}

}  // namespace

void PrintHelp(RunContext& ctx) {
  SetMessageParameter(ctx, "param1", ListFirstSteps(ctx));
  SetMessageParameter(ctx, "param2", ListOptions(ctx));
  SetMessageParameter(ctx, "param3", ListActions(ctx));
  std::cout << ExpandText(ctx, "$lang_messages.COMMAND_LINE_HELP");
}

#include "app/command_line_options.h"

#include "config/language.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "foundation/errors.h"
#include "script/interp/evaluate.h"

static void ReplaceEach(std::string& text, std::string_view from, std::string_view to) {
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
}

std::string DecodeCommandLineWord(RunContext& ctx, const sstring& word, bool evaluate) {
  std::string text(word.view());
  ReplaceEach(text, "%20", " ");
  ReplaceEach(text, "%22", "\"");
  ReplaceEach(text, "%23", "#");
  ReplaceEach(text, "%5c", "\\");
  if (evaluate && text.find("{=") != text.npos && text.find("=}") != text.npos) {
    ReplaceEach(text, "$", "\\$");
    text = ExpandTemplate(ctx, text);
  }
  return UnescapeBackslashes(ctx, text.c_str());
}

// The node that an option sets, by its short name, or by its path in the profile, in "command_line" or from the root.
static ConfigNode* FindOptionNode(RunContext& ctx, const std::string& name) {
  ProcessState& state = ctx.processState;
  ConfigNode* shortNames = state.root->GetSubnodeByPath(ctx, "option_info.command_line", IfMissing::Raise);
  for (ConfigNode* option : shortNames->Subnodes(ctx)) {
    for (const char* key : {"shortcut", "shortcut2"}) {
      ConfigNode* shortcut = option->FindSubnode(ctx, key);
      if (shortcut && name == shortcut->GetStringValue(ctx)) {
        return state.commandLine->GetSubnodeByPath(ctx, option->GetName(), IfMissing::Create);
      }
    }
  }
  for (ConfigNode* group : {state.profile, state.commandLine, state.actionParameters}) {
    if (ConfigNode* option = group ? group->GetSubnodeByPath(ctx, name) : nullptr) return option;
  }
  if (name.find('.') == name.npos) RaiseText(ctx, "Unknown command line options: '" + name + "'");
  return state.root->GetSubnodeByPath(ctx, name, IfMissing::Create);
}

void ProcessCommandLineArguments(RunContext& ctx, const std::vector<sstring>& words, bool evaluate) {
  ProcessState& state = ctx.processState;
  for (size_t i = 1; i < words.size(); i += 2) {
    if (i + 1 == words.size()) RaiseMessage(ctx, "$lang_messages.ERROR_UNEXPECTED_END_OF_COMMAND_LINE");
    std::string name = DecodeCommandLineWord(ctx, words[i], evaluate);
    if (name.starts_with('-')) name.erase(0, 1);
    ConfigNode* option = FindOptionNode(ctx, name);
    option->SetStringValue(ctx, DecodeCommandLineWord(ctx, words[i + 1], evaluate));
    if (std::string_view(option->GetName()) == "profile") {
      state.profile = state.profiles->GetSubnodeByPath(ctx, option->GetStringValue(ctx), IfMissing::Raise);
      SetNodeString(ctx, state.internal, "profile_name", state.profile->GetName());
      SelectCurrentLanguage(ctx);
    }
  }
}

#include "config/options.h"

#include <algorithm>
#include <array>

#include "base/cfg_tokenizer.h"
#include "base/debug_output.h"
#include "base/errors.h"
#include "base/secrets.h"
#include "config/cfg_reader.h"
#include "config/config_state.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/web_text.h"

namespace {

// Enters the short names that are declared below a group of option_info. `path` is the option that the group describes.
void AddOptionShortcuts(RunContext& ctx, ConfigNode* group, const std::string& path) {
  OptionShortcuts& shortcuts = ctx.State<ConfigState>().optionShortcuts;
  for (ConfigNode* option : group->Subnodes()) {
    std::string optionPath = path + option->GetName();
    for (const char* key : {"shortcut", "shortcut2"}) {
      if (ConfigNode* shortcut = option->FindSubnode(key)) shortcuts[shortcut->GetStringValue()] = optionPath;
    }
    AddOptionShortcuts(ctx, option, optionPath + ".");
  }
}

[[noreturn]] void RaiseUnknownOption(const std::string& name) {
  throw PlainError("Unknown command line options: '" + name + "' ('korvane --help' shows the options)");
}

// Whether a group that describes options has one of this path. Where the group is a list, every name is good: the list
// is empty there, or its entries have numbers.
bool Describes(RunContext& ctx, std::string_view groupPath, std::string_view path) {
  ConfigNode* group = ctx.processState.root->GetSubnodeByPath(groupPath);
  while (group && !path.empty() && !group->Subnodes().empty()) {
    const std::string_view name = path.substr(0, path.find('.'));
    if (IsAllDigits(name)) return true;
    group = group->FindSubnode(name);
    path.remove_prefix(std::min(path.size(), name.size() + 1));
  }
  return group != nullptr;
}

ConfigNode* MakeOptionOfProfile(RunContext& ctx, const std::string& path) {
  ProcessState& state = ctx.processState;
  if (!Describes(ctx, "default.default_profile", path) && !Describes(ctx, "option_info.profile", path)) {
    RaiseUnknownOption(path);
  }
  const std::string newName(OptionText(state.root->GetSubnodeByPath("option_info.profile." + path), "new_name"));
  if (!newName.empty()) throw PlainError("The option '" + path + "' has another name: " + newName);
  if (!state.profile) throw PlainError("'" + path + "' is an option of profiles: name the profile with -p");
  return state.profile->GetSubnodeByPath(path, IfMissing::Create);
}

// Makes an option that nobody has set before. All options of profiles and preferences are described in the data that
// ships: what is not is a typing error, and would have no effect.
ConfigNode* MakeOption(RunContext& ctx, const std::string& path) {
  ProcessState& state = ctx.processState;
  const std::string group = path.substr(0, path.find('.'));
  const bool isInPreferences = state.preferences->FindSubnode(group) != nullptr;
  if (group == "preferences" || isInPreferences) {
    const std::string described = (isInPreferences ? "preferences." : "") + path;
    if (Describes(ctx, "default", described) || Describes(ctx, "option_info", described)) {
      return state.root->GetSubnodeByPath(described, IfMissing::Create);
    }
    if (!isInPreferences || !Describes(ctx, "default.default_profile", group)) RaiseUnknownOption(path);
  }
  const ConfigNode* ofRun = state.root->FindSubnode(group);
  const bool isInProfile = (!ofRun || ofRun == state.databaseNode) && Describes(ctx, "default.default_profile", group);
  if (isInProfile) return MakeOptionOfProfile(ctx, path);
  if (!ofRun && !Describes(ctx, "option_info", group)) RaiseUnknownOption(path);
  return state.root->GetSubnodeByPath(path, IfMissing::Create);
}

struct OptionTarget {
  ConfigNode* node;
  bool isNew;
};

OptionTarget FindTarget(RunContext& ctx, const std::string& name) {
  ProcessState& state = ctx.processState;
  constexpr std::string_view inProfile = "profile.";
  if (name.starts_with(inProfile)) return FindTarget(ctx, name.substr(inProfile.size()));
  std::string path = GetOptionPathFromShortcut(ctx, name);
  if (!path.empty()) {
    const bool isNew = !state.root->GetSubnodeByPath(path);
    return {state.root->GetSubnodeByPath(path, IfMissing::Create), isNew};
  }
  for (ConfigNode* group : {state.profile, state.commandLine, state.preferences, state.root}) {
    ConfigNode* option = group ? group->GetSubnodeByPath(name) : nullptr;
    if (option) return {option, false};
  }
  if (name.find('.') == name.npos || name.starts_with('.') || name.ends_with('.')) RaiseUnknownOption(name);
  return {MakeOption(ctx, name), true};
}

bool IsNumberText(std::string_view text) {
  if (text.starts_with('-')) text.remove_prefix(1);
  return !text.empty() && IsAllDigits(text);
}

// What an option of a profile or of the preferences is before anybody sets it. That tells numbers from texts: a name or
// a password may have digits alone.
std::string FindShippedValue(RunContext& ctx, ConfigNode* option) {
  const ProcessState& state = ctx.processState;
  const std::string path = option->GetFullName();
  const std::string profile = state.profile ? state.profile->GetFullName() + "." : "";
  std::string shipped = "default." + path;
  if (!profile.empty() && path.starts_with(profile)) {
    shipped = "default.default_profile." + path.substr(profile.size());
  }
  ConfigNode* node = state.root->GetSubnodeByPath(shipped);
  return node ? std::string(node->GetText()) : "";
}

// Refuses values that would have no effect, or another one than meant.
void CheckValue(RunContext& ctx, const std::string& name, const OptionTarget& target, const std::string& value) {
  if (target.isNew) return;
  const std::string_view present = target.node->GetText();
  if (present.empty() && target.node->GetSubnodeCount() > 0) {
    const std::string_view first = target.node->GetSubnodeByNumber(0)->GetName();
    throw PlainError("'" + name + "' is a group of options. Name one of them, such as " + name + "." +
                     std::string(first));
  }
  const bool isOfAction = target.node->GetParent() == ctx.processState.actionParameters;  // which knows its values
  const bool isSwitch = !isOfAction && (present == "true" || present == "false");
  constexpr std::string_view positions[] = {"true", "t", "false", "f", "no", "0", ""};
  const std::string shown = HideSecrets(std::array<sstring, 2>{target.node->GetName(), value})[1];
  if (isSwitch && std::ranges::find(positions, value) == std::end(positions)) {
    throw PlainError("The option '" + name + "' is true or false, not '" + shown + "'");
  }
  const bool isOfRun = target.node->GetParent() == ctx.processState.commandLine;  // a query, letters, a name
  if (isOfRun || value.empty()) return;
  if (!IsNumberText(isOfAction ? std::string(present) : FindShippedValue(ctx, target.node))) return;
  if (!std::ranges::any_of(value, IsDigit)) {
    throw PlainError("The option '" + name + "' needs a number, not '" + shown + "'");
  }
  const size_t point = value.find_first_of(".,");
  const bool isFraction = point != value.npos && IsNumberText(value.substr(0, point) + value.substr(point + 1));
  if (isFraction) throw PlainError("The option '" + name + "' needs a whole number, not '" + shown + "'");
}

// An option that is given for one run is no change of the file in which it stands.
class UnchangedFiles {
 public:
  explicit UnchangedFiles(RunContext& ctx) {
    for (ConfigNode* node : {ctx.processState.profile, ctx.processState.preferences}) {
      if (node && !node->IsModified()) unchanged.push_back(node);
    }
  }
  ~UnchangedFiles() {
    for (ConfigNode* node : unchanged) node->ClearModified(true);
  }

 private:
  std::vector<ConfigNode*> unchanged;
};

void SetGroup(ConfigNode* target, std::string text) {
  text = ReplaceAll(text, "%20", " ");
  text = ReplaceAll(text, "\\", "\\\\");
  ParseConfigText(target, text, "group pair node", CfgKind::Option);
}

bool IsNameOfProfileOption(std::string_view name) {
  return name == "profile" || name == "read_from_config_file";
}

// The order in which options are set: what the run knows of itself, such as whom to tell about an error, then the
// profile, then the action, then the others, which may be options of the profile or parameters of the action.
int GetTurn(RunContext& ctx, std::string_view name) {
  if (name.starts_with("volatile.")) return 0;
  const std::string last = GetOptionName(ctx, name);
  return IsNameOfProfileOption(last) ? 1 : last == "action" ? 2 : 3;
}

// The name of the profile that is meant: that of its file, or what the program has made of the text when it made it.
std::string FindProfileName(RunContext& ctx, std::string_view text) {
  const std::string name = MakeLowercaseIdentifier(text);
  ConfigNode* profile = text == name ? nullptr : ctx.processState.profiles->FindSubnode(text);
  if (!profile) return name;
  if (IsProfileName(text)) return std::string(text);
  throw Error("$lang_messages.ERROR_PROFILE_FILE_NAME", {profile->GetFilePath(), name});
}

// Pages show the labels of profiles, so people may know a profile by that alone.
void CheckIsNoLabel(ConfigNode* profiles, const std::string& name) {
  for (ConfigNode* profile : profiles->Subnodes()) {
    std::string label;
    try {
      label = OptionText(profile, "label");
    } catch (const Error&) {  // the file of another profile is damaged
    }
    if (!label.empty() && MakeLowercaseIdentifier(label) == name) {
      throw Error("$lang_messages.ERROR_LABEL_OF_PROFILE", {label, profile->GetName()});
    }
  }
}

void ChooseProfile(RunContext& ctx, ConfigNode* option) {
  ProcessState& state = ctx.processState;
  std::string_view value = option->GetText();
  if (value.ends_with(".cfg")) value.remove_suffix(4);
  const std::string name = FindProfileName(ctx, value);
  option->SetStringValue(name);
  if (!state.profiles->HasSubnode(name)) CheckIsNoLabel(state.profiles, name);
  state.profile = state.profiles->GetSubnodeByPath(name, IfMissing::Raise);
  if (!state.profile->HasSubnode("database.options.server"))
    throw Error("$lang_admin.general.profile_is_v7_profile_info", {name});
  SetNodeString(state.internal, "profile_name", name);
  SelectCurrentLanguage(ctx);
}

void ChooseLanguageOfRun(RunContext& ctx, const std::string& name) {
  if (!name.empty() && !ctx.processState.language->FindSubnode(name))
    throw PlainError("There is no language '" + name + "': see the folder LogAnalysisInfo/language");
  SelectCurrentLanguage(ctx);
}

// Gives the parameters of a configured action their defaults, and makes their names known as options.
void AddActionParameters(RunContext& ctx, ConfigNode* action) {
  ConfigNode* parameters = action->FindSubnode("parameters");
  if (!parameters) return;
  OptionShortcuts& shortcuts = ctx.State<ConfigState>().optionShortcuts;
  for (ConfigNode* parameter : parameters->Subnodes()) {
    SetNodeString(ctx.processState.actionParameters, parameter->GetName(),
                  OptionText(parameter, "default", "(unspecified)"));
    std::string path = std::string("action_parameters.") + parameter->GetName();
    shortcuts[parameter->GetName()] = path;
    if (ConfigNode* shortcut = parameter->FindSubnode("shortcut")) shortcuts[shortcut->GetStringValue()] = path;
  }
}

// "a=1&b=2" as the words "a", "1", "b", "2".
std::vector<std::string> SplitUrlParameters(std::string_view text) {
  std::vector<std::string> words;
  for (bool isLast = false; !isLast;) {
    size_t end = text.find('&');
    isLast = end == text.npos;
    std::string_view piece = text.substr(0, end);
    size_t equals = piece.find('=');
    if (equals == piece.npos) throw PlainError("Invalid URL parameter: '" + std::string(piece) + "'; missing =");
    words.emplace_back(piece.substr(0, equals));
    words.emplace_back(piece.substr(equals + 1));
    if (!isLast) text.remove_prefix(end + 1);
  }
  return words;
}

// As a user has typed them: what processes of the program tell each other is left out.
std::string DescribeWords(const std::vector<std::string>& words) {
  std::vector<std::string> typed;
  for (size_t i = 0; i < words.size(); i += 2) {
    if (words[i].starts_with("-volatile.")) continue;
    typed.insert(typed.end(), words.begin() + i, words.begin() + std::min(i + 2, words.size()));
  }
  return typed.empty() ? "" : "; while processing command line options: '" + DescribeArguments(typed).substr(1) + " '";
}

// The words are names and values in turn.
void SetOptions(RunContext& ctx, const std::vector<std::string>& words) {
  if (words.size() % 2 != 0) throw Error("$lang_messages.ERROR_UNEXPECTED_END_OF_COMMAND_LINE");
  for (int turn : {0, 1, 2, 3}) {
    for (size_t i = 0; i < words.size(); i += 2) {
      const std::string name = words[i].substr(words[i].starts_with('-') ? 1 : 0);
      if (GetTurn(ctx, name) == turn) SetOption(ctx, name, words[i + 1]);
    }
  }
}

}  // namespace

ConfigNode* FindConfiguredAction(RunContext& ctx, std::string_view name) {
  ConfigNode* actions = ctx.processState.root->GetSubnodeByPath("actions", IfMissing::Raise);
  // By name first: that reads one file, the shortcuts are in all of them.
  for (ConfigNode* action : actions->Subnodes()) {
    if (name == action->GetName()) return action;
  }
  for (ConfigNode* action : actions->Subnodes()) {
    ConfigNode* shortcut = action->FindSubnode("shortcut");
    if (shortcut && HasWord(shortcut->GetText(), name)) return action;
  }
  return nullptr;
}

std::string GetOptionPathFromShortcut(RunContext& ctx, const std::string& shortcut) {
  ProcessState& state = ctx.processState;
  OptionShortcuts& shortcuts = ctx.State<ConfigState>().optionShortcuts;
  if (shortcuts.empty()) AddOptionShortcuts(ctx, state.root->GetSubnodeByPath("option_info", IfMissing::Raise), "");
  auto hit = shortcuts.find(shortcut);
  if (hit == shortcuts.end()) return "";
  constexpr std::string_view inProfile = "profile.";
  if (!hit->second.starts_with(inProfile)) return hit->second;
  std::string profile = state.profile ? state.profile->GetFullName() : "default_profile";
  return profile + "." + hit->second.substr(inProfile.size());
}

std::string GetOptionName(RunContext& ctx, std::string_view word) {
  const std::string name(word.substr(word.starts_with('-') ? 1 : 0));
  const std::string path = GetOptionPathFromShortcut(ctx, name);
  return path.empty() ? name.substr(name.rfind('.') + 1) : path.substr(path.rfind('.') + 1);
}

void SetOption(RunContext& ctx, const std::string& name, const std::string& value) {
  constexpr std::string_view group = "_group:";
  const UnchangedFiles unchanged(ctx);
  const OptionTarget found = FindTarget(ctx, name);
  ConfigNode* target = found.node;
  RunOptions& runOptions = ctx.State<ConfigState>().runOptions;
  runOptions.Begin(target, found.isNew);
  if (value.starts_with(group)) {
    SetGroup(target, value.substr(group.size()));
  } else if (value == "_clear") {
    target->DeleteAllSubnodes();
  } else {
    CheckValue(ctx, name, found, value);
    target->SetStringValue(value);
  }
  target->MarkModified();
  runOptions.End(target);

  std::string_view targetName = target->GetName();
  if (IsNameOfProfileOption(targetName)) ChooseProfile(ctx, target);
  if (target->GetParent() == ctx.processState.commandLine && targetName == "language") ChooseLanguageOfRun(ctx, value);
  if (targetName == "action") {
    if (ConfigNode* action = FindConfiguredAction(ctx, target->GetText())) AddActionParameters(ctx, action);
  }
  if (target->GetParent() == ctx.processState.commandLine && targetName == "verbose") SetDebugCategories(value);
  if (Contains(name, "permissions")) ApplyPermissions(ctx);
}

void ConfigNodeParseCommandLine(RunContext& ctx, std::vector<std::string> words) {
  if (words.size() == 1 && words[0].find('=') != std::string::npos) words = SplitUrlParameters(words[0]);
  WithErrorNote([&] { return DescribeWords(words); }, [&] { SetOptions(ctx, words); });
}

bool IsOptionGiven(RunContext& ctx, const std::string& path) {
  return ctx.State<ConfigState>().runOptions.Has(path);
}

std::vector<std::string> GetGivenOptions(ConfigNode* group) {
  return group->GetContext().State<ConfigState>().runOptions.ListIn(group);
}

void ConfigNodeParseCommandLine(RunContext& ctx, std::string_view text, const sstring& sourceName) {
  std::vector<std::string> words;
  for (CfgTokenizer tokenizer(text, sourceName); tokenizer.Next();) words.emplace_back(tokenizer.Token());
  ConfigNodeParseCommandLine(ctx, std::move(words));
}

#include "web/settings.h"

#include <algorithm>

#include "base/digests.h"
#include "base/secrets.h"
#include "base/split_string.h"
#include "config/config_node.h"
#include "config/encrypted_values.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "script/interp/builtin.h"
#include "web/web_state.h"

namespace {

constexpr const char* seenField = "seen";

// In files, texts of several lines begin on a line of their own. A form shows them without that line feed, and as long
// as nobody changes such a text, it stays in the file.
std::string GetValue(RunContext& ctx, std::string_view path) {
  ConfigNode* option = ctx.processState.profile->GetSubnodeByPath(path);
  std::string_view value = option ? option->GetText() : "";
  if (value.starts_with('\n')) value.remove_prefix(1);
  return std::string(value);
}

// Tells whether a value is still the one that the form was made with, without repeating it there.
std::string GetMark(std::string_view value) {
  return ComputeMD5HexOfString(value).substr(0, 8);
}

// The name comes from outside: a path of plain names, and nothing else.
bool IsPath(std::string_view path) {
  return path.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_.") == path.npos &&
         path.find("..") == path.npos && !path.starts_with('.') && !path.ends_with('.');
}

bool IsInGroup(std::string_view path, std::string_view groups) {
  return std::ranges::any_of(SplitWords(groups), [&](const std::string& group) {
    return path.starts_with(group) && (path.size() == group.size() || path[group.size()] == '.');
  });
}

// "log.processing.date_offset=cfcd2084 ...": the options that the form was made with, and the marks of their values.
std::string FindMark(const AddressFields& form, const std::string& path) {
  const auto seen = std::ranges::find(form, seenField, &AddressFields::value_type::first);
  if (seen == form.end()) return "";
  const std::string list = " " + seen->second;
  const size_t at = list.find(" " + path + "=");
  return at == list.npos ? "" : list.substr(at + path.size() + 2, 8);
}

// setting('log.processing.date_offset'): the value of an option of the profile, for a form.
Value ShowSetting(Call& call) {
  RunContext& ctx = call.ctx;
  const std::string path(call.Text(0));
  std::string value = GetValue(ctx, path);
  AddressFields& shown = ctx.State<WebState>().settings.shown;
  if (std::ranges::find(shown, path, &AddressFields::value_type::first) == shown.end()) shown.emplace_back(path, value);
  return value;
}

// Goes into the form behind all its options.
Value ShowSeenSettings(Call& call) {
  std::string list;
  for (const auto& [path, value] : call.ctx.State<WebState>().settings.shown) list += path + "=" + GetMark(value) + " ";
  return "<input type=\"hidden\" name=\"" + std::string(seenField) + "\" value=\"" + EscapeForPage(list) + "\">";
}

const BuiltinFamily settingsBuiltins{
    {"setting", ShowSetting},
    {"seen_settings", ShowSeenSettings},
};

}  // namespace

void LockSettings(RunContext& ctx, std::string_view profile) {
  ctx.State<WebState>().settings.lock = std::make_unique<FileLock>(GetSettingsLockPath(profile));
}

void ApplySettings(RunContext& ctx, const AddressFields& form, std::string_view groups) {
  WebState& web = ctx.State<WebState>();
  AddressFields& shown = web.settings.shown;
  bool keepsOthers = false, replacesOthers = false;                  // changes since the form was made
  for (auto field = form.rbegin(); field != form.rend(); ++field) {  // the last value of a name counts
    const std::string path = ReplaceAll(field->first, "_DOT_", ".");
    const std::string& sent = field->second;
    if (!IsPath(path) || !IsInGroup(path, groups)) continue;
    if (std::ranges::find(shown, path, &AddressFields::value_type::first) != shown.end()) continue;
    if (IsSecretName(path)) {
      shown.emplace_back(path, "");
      if (!sent.empty()) SetNodeString(ctx.processState.profile, path, EncryptText(sent));
      continue;
    }
    const std::string present = GetValue(ctx, path);
    shown.emplace_back(path, present);
    const std::string mark = FindMark(form, path);
    const bool isChangedByOthers = GetMark(present) != mark;
    if (GetMark(sent) == mark) {  // whoever sent the form left it as it was
      keepsOthers |= isChangedByOthers;
    } else if (sent != present) {
      replacesOthers |= isChangedByOthers && !mark.empty();
      SetNodeString(ctx.processState.profile, path, sent);
    }
  }
  SetNodeBool(ctx.processState.volatileNode, "settings_kept", keepsOthers);
  const std::string lastUser = GetValue(ctx, "changed_by");
  std::string replaced;  // whose changes
  if (replacesOthers && lastUser != web.answer.user) replaced = lastUser.empty() ? "?" : lastUser;
  SetNodeString(ctx.processState.volatileNode, "settings_replaced", replaced);
  SetNodeString(ctx.processState.profile, "changed_by", web.answer.user);
}

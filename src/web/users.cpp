#include "web/users.h"

#include <algorithm>

#include "base/digests.h"
#include "base/directories.h"
#include "base/file_lock.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/rights.h"
#include "config/web_text.h"

namespace {

constexpr size_t longestName = 100;
constexpr int shortestPassword = 10;  // of an administrator

std::string CheckName(RunContext& ctx, std::string_view oldName, std::string_view name) {
  if (name.empty() || name.size() > longestName || HasControlCharacter(name) || name.front() == ' ' ||
      name.back() == ' ') {
    return GetMessageText(ctx, "$lang_messages.USER_NAME_INVALID");
  }
  if (name != oldName && FindUser(ctx, name)) return GetMessageText(ctx, "$lang_messages.USER_NAME_TAKEN", {name});
  return "";
}

// `user` is as he was. Nobody knows how long his present password is: who becomes an administrator gets a new one.
std::string CheckNewPassword(RunContext& ctx, ConfigNode* user, const UserSettings& settings) {
  if (!user && settings.password.empty()) return GetMessageText(ctx, "$lang_messages.USER_NEEDS_PASSWORD");
  const bool keepsPassword = settings.password.empty() && MayUser(user, Right::Administer);
  return settings.role != "role_1" || keepsPassword ? "" : CheckPassword(ctx, settings.password);
}

// An installation that nobody may administer would be lost.
bool IsLastAdministrator(ConfigNode* user) {
  if (!MayUser(user, Right::Administer)) return false;
  return std::ranges::none_of(user->GetParent()->Subnodes(),
                              [&](ConfigNode* other) { return other != user && MayUser(other, Right::Administer); });
}

ConfigNode* AddUser(ConfigNode* users, std::string_view username) {
  const std::string name = MakeLowercaseIdentifier(username);
  std::string free = name;
  for (int i = 2; users->FindSubnode(free); i++) free = name + "_" + std::to_string(i);
  return AddSubnode(users, free);
}

void SetAccess(ConfigNode* user, const UserSettings& settings) {
  if (ConfigNode* old = user->FindSubnode("access")) user->DeleteSubnode(old);
  SetNodeBool(user, "access.0.all_profiles", settings.role == "role_1");
  SetNodeString(user, "access.0.roles.0", settings.role);
  ConfigNode* profiles = user->GetSubnodeByPath("access.0.profiles", IfMissing::Create);
  for (const std::string& profile : settings.profiles) {
    AddSubnode(profiles, std::to_string(profiles->GetSubnodeCount()), profile);
  }
}

UserSettings DescribeUser(ConfigNode* user) {
  UserSettings settings{std::string(OptionText(user, "username")), std::string(OptionText(user, "access.0.roles.0"))};
  if (ConfigNode* profiles = user->GetSubnodeByPath("access.0.profiles")) {
    for (ConfigNode* profile : profiles->Subnodes()) settings.profiles.emplace_back(profile->GetText());
  }
  return settings;
}

ConfigNode* FindUserIn(ConfigNode* users, std::string_view username) {
  for (ConfigNode* user : users->Subnodes()) {
    if (OptionText(user, "username") == username) return user;
  }
  return nullptr;
}

}  // namespace

ConfigNode* FindUser(RunContext& ctx, std::string_view username) {
  ConfigNode* users = ctx.processState.root->GetSubnodeByPath("users");
  return users && !username.empty() ? FindUserIn(users, username) : nullptr;
}

void ChangeUsers(RunContext& ctx, const std::function<void(ConfigNode* users)>& change) {
  ProcessState& state = ctx.processState;
  const FileLock lock(GetLockPath("users"));

  // The user of the run is one of the nodes that are read again.
  const std::string self(state.userNode ? OptionText(state.userNode, "username") : "");
  ConfigNode* users = ReadGroupAgain(ctx, "users");
  change(users);
  users->SaveToFile();
  if (!self.empty()) state.userNode = FindUserIn(users, self);
}

std::string SaveUser(RunContext& ctx, std::string_view oldName, const UserSettings& settings) {
  std::string problem;
  ChangeUsers(ctx, [&](ConfigNode* users) {
    ConfigNode* user = oldName.empty() ? nullptr : FindUserIn(users, oldName);
    problem = CheckName(ctx, oldName, settings.username);
    if (problem.empty()) problem = CheckNewPassword(ctx, user, settings);
    if (!oldName.empty() && !user) {
      problem = GetMessageText(ctx, "$lang_messages.USER_IS_GONE", {oldName});
    } else if (user && settings.role != "role_1" && IsLastAdministrator(user)) {
      problem = GetMessageText(ctx, "$lang_messages.USER_IS_LAST_ADMINISTRATOR", {oldName});
    }
    if (!problem.empty()) return;
    if (!user) user = AddUser(users, settings.username);
    SetNodeString(user, "username", settings.username);
    SetAccess(user, settings);
    if (!settings.password.empty()) SetPassword(user, settings.password);
  });
  return problem;
}

std::string DeleteUser(RunContext& ctx, std::string_view username) {
  std::string problem;
  ChangeUsers(ctx, [&](ConfigNode* users) {
    ConfigNode* user = FindUserIn(users, username);
    if (user && IsLastAdministrator(user)) {
      problem = GetMessageText(ctx, "$lang_messages.USER_IS_LAST_ADMINISTRATOR", {username});
    } else if (user) {
      users->DeleteSubnode(user);
    }
  });
  return problem;
}

void NoteOutsideUser(RunContext& ctx, const UserSettings& settings) {
  ConfigNode* known = FindUser(ctx, settings.username);
  if (known && DescribeUser(known) == settings) return;
  ChangeUsers(ctx, [&](ConfigNode* users) {
    ConfigNode* user = FindUserIn(users, settings.username);
    if (!user) user = AddUser(users, settings.username);
    SetNodeString(user, "username", settings.username);
    SetNodeString(user, "created_by_user", "command_line_authentication");
    SetAccess(user, settings);
  });
}

std::string CheckPassword(RunContext& ctx, std::string_view password) {
  const auto beginsCharacter = [](char byte) { return (byte & 0xC0) != 0x80; };  // of UTF-8
  return std::ranges::count_if(password, beginsCharacter) < shortestPassword
             ? GetMessageText(ctx, "$lang_messages.PASSWORD_TOO_SHORT")
             : "";
}

std::string GetPasswordHash(ConfigNode* user) {
  const std::string_view hash = OptionText(user, "password_hash");
  // Older installations have stored a digest.
  return std::string(hash.empty() ? OptionText(user, "password_checksum") : hash);
}

void SetPassword(ConfigNode* user, std::string_view password) {
  SetNodeString(user, "password_hash", HashPassword(password));
  if (ConfigNode* old = user->FindSubnode("password_checksum")) user->DeleteSubnode(old);
}

/*
 * Checks what a person has typed about a user and writes it to the subnodes of "users". SaveUser,
 * DeleteUser and NoteOutsideUser do their changes in a function handed to ChangeUsers, which
 * returns true only when it has changed something. Each looks the user up again in there. SaveUser
 * first merges the form with what others have changed, then runs the checks on the result, and
 * writes only when none of them has a message. SetAccess and DescribeUser are a pair: one writes
 * role and profiles, the other reads them back.
 */
#include "web/users.h"

#include <algorithm>

#include "base/digests.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/rights.h"
#include "config/web_text.h"

namespace {

// Counted in bytes: 60 letters of two bytes each make 120 and are too long.
constexpr size_t longestName = 100;
constexpr int shortestPassword = 10;  // of an administrator

std::string CheckName(RunContext& ctx, std::string_view oldName, std::string_view name) {
  if (name.empty() || name.size() > longestName || HasControlCharacter(name) || name.front() == ' ' ||
      name.back() == ' ') {
    return GetMessageText(ctx, "$lang_messages.USER_NAME_INVALID");
  }
  // A user may keep his name. For a new one `oldName` is "", which the name can't be here, so it
  // is looked up in any case.
  if (name != oldName && FindUser(ctx, name)) return GetMessageText(ctx, "$lang_messages.USER_NAME_TAKEN", {name});
  return "";
}

// `user` is as he was. Nobody knows how long his present password is: who becomes an administrator gets a new one.
std::string CheckNewPassword(RunContext& ctx, ConfigNode* user, const UserSettings& settings) {
  if (!user && settings.password.empty()) return GetMessageText(ctx, "$lang_messages.USER_NEEDS_PASSWORD");
  // Without a user the password is not empty here, so MayUser is not asked about a null pointer.
  const bool keepsPassword = settings.password.empty() && MayUser(user, Right::Administer);
  // An empty password that can't be kept has 0 characters and fails as too short. For other roles
  // length does not matter.
  return settings.role != "role_1" || keepsPassword ? "" : CheckPassword(ctx, settings.password);
}

// An installation that nobody may administer would be lost.
bool IsLastAdministrator(ConfigNode* user) {
  if (!MayUser(user, Right::Administer)) return false;
  // Searches the siblings, so the user must still be in the tree.
  return std::ranges::none_of(user->GetParent()->Subnodes(),
                              [&](ConfigNode* other) { return other != user && MayUser(other, Right::Administer); });
}

// The name of the node is only a key; the caller sets "username". When "anna" and "anna_2" are
// taken, the next is "anna_3".
ConfigNode* AddUser(ConfigNode* users, std::string_view username) {
  const std::string name = MakeLowercaseIdentifier(username);
  std::string free = name;
  for (int i = 2; users->FindSubnode(free); i++) free = name + "_" + std::to_string(i);
  return AddSubnode(users, free);
}

// Replaces the whole group "access", so nothing of the former rights is left. The profiles "*" and
// "shop" become all_profiles = true and one subnode, "0" = "shop". The new list starts empty,
// which makes the count a free name for each entry.
void SetAccess(ConfigNode* user, const UserSettings& settings) {
  if (ConfigNode* old = user->FindSubnode("access")) user->DeleteSubnode(old);
  const bool seesAll = std::ranges::count(settings.profiles, everyProfile) > 0;
  SetNodeBool(user, "access.0.all_profiles", settings.role == "role_1" || seesAll);
  SetNodeString(user, "access.0.roles.0", settings.role);
  ConfigNode* profiles = user->GetSubnodeByPath("access.0.profiles", IfMissing::Create);
  for (const std::string& profile : settings.profiles) {
    if (profile != everyProfile) AddSubnode(profiles, std::to_string(profiles->GetSubnodeCount()), profile);
  }
}

// The password stays empty, as only its hash is stored. An administrator's all_profiles is not
// turned into "*", because SetAccess sets it for every administrator, whatever his profiles are.
UserSettings DescribeUser(ConfigNode* user) {
  UserSettings settings{std::string(OptionText(user, "username")), std::string(OptionText(user, "access.0.roles.0"))};
  if (ConfigNode* profiles = user->GetSubnodeByPath("access.0.profiles")) {
    for (ConfigNode* profile : profiles->Subnodes()) settings.profiles.emplace_back(profile->GetText());
  }
  const bool seesAll = settings.role != "role_1" && OptionBool(user, "access.0.all_profiles", false);
  if (seesAll) settings.profiles.emplace_back(everyProfile);
  return settings;
}

// Who is given a profile that is not there would see a later one of its name. `user` is as he was.
std::string CheckNewProfiles(RunContext& ctx, ConfigNode* user, const UserSettings& settings) {
  // What he already has passes even if the profile is gone, so that his other settings can still
  // be saved.
  const std::vector<std::string> known = user ? DescribeUser(user).profiles : std::vector<std::string>();
  for (const std::string& profile : settings.profiles) {
    const bool isThere = profile == everyProfile || std::ranges::count(known, profile) > 0 ||
                         (IsProfileName(profile) && ctx.processState.profiles->FindSubnode(profile));
    if (!isThere) return GetMessageText(ctx, "$lang_messages.USER_PROFILE_IS_GONE", {profile});
  }
  return "";
}

// Leaves in the settings only those changes that were made in the form, and all that others have made since.
bool KeepChangesOfOthers(UserSettings& settings, const UserSettings& seen, const UserSettings& present) {
  // With a, b seen, a, c sent and a, b, d present, b goes, d stays and c is added: a, d, c. A
  // profile that was seen and sent but is no longer present was removed by others and stays away.
  const auto has = [](const UserSettings& user, const std::string& profile) {
    return std::ranges::count(user.profiles, profile) > 0;
  };
  // When both have changed the role, the form wins.
  const std::string role = settings.role == seen.role ? present.role : settings.role;
  std::vector<std::string> profiles = present.profiles;
  std::erase_if(profiles, [&](const auto& profile) { return has(seen, profile) && !has(settings, profile); });
  for (const std::string& profile : settings.profiles) {
    if (!has(seen, profile) && !has(present, profile)) profiles.push_back(profile);
  }
  // Equal size and membership are enough; the order of the profiles does not count.
  const bool isAsSent = role == settings.role && profiles.size() == settings.profiles.size() &&
                        std::ranges::all_of(profiles, [&](const auto& profile) { return has(settings, profile); });
  settings.role = role;
  settings.profiles = std::move(profiles);
  return !isAsSent;
}

}  // namespace

std::string SaveUser(RunContext& ctx, std::string_view oldName, UserSettings settings, const UserSettings& seen,
                     bool* keepsOthers) {
  std::string problem;
  ChangeUsers(ctx, [&](ConfigNode* users) {
    ConfigNode* user = FindUser(ctx, oldName);
    // Comes before the checks, because they must judge the role and profiles that will be stored.
    // An empty seen role means that there is nothing to compare with.
    const bool hasOthers = user && !seen.role.empty() && KeepChangesOfOthers(settings, seen, DescribeUser(user));
    if (keepsOthers) *keepsOthers = hasOthers;
    problem = CheckName(ctx, oldName, settings.username);
    if (problem.empty()) problem = CheckNewPassword(ctx, user, settings);
    if (problem.empty()) problem = CheckNewProfiles(ctx, user, settings);
    // These two replace an earlier message. For a user who is gone, CheckNewPassword has seen no
    // user and may have asked for a password, which would mislead.
    if (!oldName.empty() && !user) {
      problem = GetMessageText(ctx, "$lang_messages.USER_IS_GONE", {oldName});
    } else if (user && settings.role != "role_1" && IsLastAdministrator(user)) {
      problem = GetMessageText(ctx, "$lang_messages.USER_IS_LAST_ADMINISTRATOR", {oldName});
    }
    if (!problem.empty()) return false;
    if (!user) user = AddUser(users, settings.username);
    SetNodeString(user, "username", settings.username);
    SetAccess(user, settings);
    if (!settings.password.empty()) SetPassword(user, settings.password);
    return true;
  });
  return problem;
}

// An unknown name changes nothing and gives no message, so deleting twice is no error.
std::string DeleteUser(RunContext& ctx, std::string_view username) {
  std::string problem;
  ChangeUsers(ctx, [&](ConfigNode* users) {
    ConfigNode* user = FindUser(ctx, username);
    if (user && IsLastAdministrator(user)) {
      problem = GetMessageText(ctx, "$lang_messages.USER_IS_LAST_ADMINISTRATOR", {username});
    } else if (user) {
      users->DeleteSubnode(user);
      return true;
    }
    return false;
  });
  return problem;
}

void NoteOutsideUser(RunContext& ctx, const UserSettings& settings) {
  ConfigNode* known = FindUser(ctx, settings.username);
  // Compares all fields, also the order of the profiles; when they are equal, ChangeUsers is not
  // called at all.
  if (known && DescribeUser(known) == settings) return;
  ChangeUsers(ctx, [&](ConfigNode* users) {
    ConfigNode* user = FindUser(ctx, settings.username);
    if (!user) user = AddUser(users, settings.username);
    SetNodeString(user, "username", settings.username);
    SetNodeString(user, "created_by_user", "command_line_authentication");
    SetAccess(user, settings);
    return true;
  });
}

std::string CheckPassword(RunContext& ctx, std::string_view password) {
  // Bytes of the form 10xxxxxx continue a character and are not counted. "ü" is C3 BC: C3 counts,
  // BC does not, so ten of them are 10, not 20.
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

// The old digest is of the former password and must not stay beside the new hash.
void SetPassword(ConfigNode* user, std::string_view password) {
  SetNodeString(user, "password_hash", HashPassword(password));
  if (ConfigNode* old = user->FindSubnode("password_checksum")) user->DeleteSubnode(old);
}

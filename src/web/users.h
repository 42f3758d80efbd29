#pragma once

#include <string>
#include <string_view>
#include <vector>

class ConfigNode;
class RunContext;

// The users of the installation, the group "users". What fails because of what a person has typed is not an error: such
// functions return what to tell him, and "" when all is well.

// Among the profiles of a user: all that there are and will be. No profile has this name.
inline constexpr const char* everyProfile = "*";

struct UserSettings {
  std::string username;
  std::string role;                   // "role_1" or "role_2"
  std::vector<std::string> profiles;  // whose reports he may see; of an administrator that means nothing
  std::string password;               // "" leaves the one he has

  bool operator==(const UserSettings&) const = default;
};
// Changes the user of this name, or makes a new one when `oldName` is "". Where the settings are those that their form
// was made with, `seen`, the changes stay that others have made meanwhile; `keepsOthers` says whether there are any.
std::string SaveUser(RunContext& ctx, std::string_view oldName, UserSettings settings, const UserSettings& seen = {},
                     bool* keepsOthers = nullptr);
std::string DeleteUser(RunContext& ctx, std::string_view username);
// Writes down what an outside program knows of a user, if that is news.
void NoteOutsideUser(RunContext& ctx, const UserSettings& settings);

// Whether the password is good enough for an administrator.
std::string CheckPassword(RunContext& ctx, std::string_view password);
// The form in which the password is kept, which tells others nothing; "" when only an outside program knows it.
std::string GetPasswordHash(ConfigNode* user);
void SetPassword(ConfigNode* user, std::string_view password);

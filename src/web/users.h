#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

class ConfigNode;
class RunContext;

// The users of the installation, the group "users". What fails because of what a person has typed is not an error: such
// functions return what to tell him, and "" when all is well.

// By the name with which he signs in; null when there is none.
ConfigNode* FindUser(RunContext& ctx, std::string_view username);

// Runs the change on the users as their file has them now, and saves them. Two processes never undo each other's
// changes.
void ChangeUsers(RunContext& ctx, const std::function<void(ConfigNode* users)>& change);

struct UserSettings {
  std::string username;
  std::string role;                   // "role_1" or "role_2"
  std::vector<std::string> profiles;  // whose reports he may see; of an administrator that means nothing
  std::string password;               // "" leaves the one he has

  bool operator==(const UserSettings&) const = default;
};
// Changes the user of this name, or makes a new one when `oldName` is "".
std::string SaveUser(RunContext& ctx, std::string_view oldName, const UserSettings& settings);
std::string DeleteUser(RunContext& ctx, std::string_view username);
// Writes down what an outside program knows of a user, if that is news.
void NoteOutsideUser(RunContext& ctx, const UserSettings& settings);

// Whether the password is good enough for an administrator.
std::string CheckPassword(RunContext& ctx, std::string_view password);
// The form in which the password is kept, which tells others nothing; "" when only an outside program knows it.
std::string GetPasswordHash(ConfigNode* user);
void SetPassword(ConfigNode* user, std::string_view password);

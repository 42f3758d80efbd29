#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

class ConfigNode;
class Error;
class RunContext;

// What users may do. Users with the role "role_1" are administrators and may do everything. Those with "role_2" only
// see reports: of the profiles that their "access" names, or of all.
enum class Right : uint8_t {
  SeeReports,  // of one profile: see, filter, export and mail them
  Administer,  // all else: settings, builds, tasks, users, files, commands
};

// Everybody who wants to know asks here. Null is a visitor who has not signed in: he may do nothing.
bool MayUser(ConfigNode* user, Right what, std::string_view profile = {});

// The same for whoever the run works for. Outside web requests that is the person at the command line, who may do
// everything.
bool IsAllowed(RunContext& ctx, Right what, std::string_view profile = {});

// By the name with which he signs in; null when there is none.
ConfigNode* FindUser(RunContext& ctx, std::string_view username);

// Runs the change on the users as their file has them now, the group "users", and saves them unless it returns false.
// Two processes never undo each other's changes.
void ChangeUsers(RunContext& ctx, const std::function<bool(ConfigNode* users)>& change);

// Nobody may see a later profile of the same name because he could see the one that is deleted now.
void TakeProfileFromUsers(RunContext& ctx, std::string_view profile);

// For what reads a profile that a page names: raises when the run works for somebody who may not see it. He learns as
// little as of one that does not exist.
void RequireProfileAllowed(RunContext& ctx, std::string_view profile);
// For what a page names and somebody may have deleted since it was shown: nobody has to look after the server then.
[[noreturn]] void RaiseGone(RunContext& ctx, const Error& error);

// For what changes the installation: built-ins that do so call it first. Raises when the run works for somebody who may
// not, and when all that he did was to follow a link.
void RequireChangeAllowed(RunContext& ctx);

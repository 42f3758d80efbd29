/*
 * Decides from the "access" entries of a user's node what he may do, and changes the users under a
 * file lock. MayUser judges a node, IsAllowed applies it to the run, and the two Require functions
 * for profiles and changes turn a refusal into an error. TakeProfileFromUsers goes through
 * ChangeUsers, which also renews the run's own user node.
 */
#include "config/rights.h"

#include <algorithm>
#include <string>

#include "base/errors.h"
#include "base/file_lock.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/process_state.h"

static bool Holds(ConfigNode* list, std::string_view value) {
  if (!list) return false;
  for (ConfigNode* entry : list->Subnodes()) {
    if (entry->GetText() == value) return true;
  }
  return false;
}

bool MayUser(ConfigNode* user, Right what, std::string_view profile) {
  ConfigNode* access = user ? user->FindSubnode("access") : nullptr;
  if (!access) return false;
  // One entry that grants is enough; one that does not fit only leads to the next. For SeeReports
  // of "web", an entry with "role_2" and "web" among its "profiles" grants, while for Administer
  // the same entry is passed over.
  for (ConfigNode* entry : access->Subnodes()) {
    ConfigNode* roles = entry->FindSubnode("roles");
    if (Holds(roles, "role_1")) return true;
    if (what != Right::SeeReports || !Holds(roles, "role_2")) continue;
    if (OptionBool(entry, "all_profiles", false)) return true;
    if (Holds(entry->FindSubnode("profiles"), profile)) return true;
  }
  return false;
}

bool IsAllowed(RunContext& ctx, Right what, std::string_view profile) {
  const ProcessState& state = ctx.processState;
  return !state.servesVisitor || MayUser(state.userNode, what, profile);
}

static ConfigNode* FindUserIn(ConfigNode* users, std::string_view username) {
  for (ConfigNode* user : users->Subnodes()) {
    if (OptionText(user, "username") == username) return user;
  }
  return nullptr;
}

ConfigNode* FindUser(RunContext& ctx, std::string_view username) {
  ConfigNode* users = ctx.processState.root->GetSubnodeByPath("users");
  return users && !username.empty() ? FindUserIn(users, username) : nullptr;
}

void ChangeUsers(RunContext& ctx, const std::function<bool(ConfigNode* users)>& change) {
  ProcessState& state = ctx.processState;
  // Taken before the reading and held until the saving is done: otherwise what another process
  // saves in between would be overwritten.
  const FileLock lock(GetLockPath("users"));

  // The user of the run is one of the nodes that are read again.
  const std::string self(state.userNode ? OptionText(state.userNode, "username") : "");
  ConfigNode* users = ReadGroupAgain(ctx, "users");
  if (change(users)) users->SaveToFile();
  // Looked up by the name noted above. When the change has removed or renamed him, this gives
  // null, and the run may do nothing from then on.
  if (!self.empty()) state.userNode = FindUserIn(users, self);
}

static bool TakeFromList(ConfigNode* list, std::string_view value) {
  bool isChanged = false;
  // A copy, since the loop deletes from the list.
  const std::vector<ConfigNode*> entries = list ? list->Subnodes() : std::vector<ConfigNode*>();
  for (ConfigNode* entry : entries) {
    if (entry->GetText() != value) continue;
    list->DeleteSubnode(entry);
    isChanged = true;
  }
  return isChanged;
}

void TakeProfileFromUsers(RunContext& ctx, std::string_view profile) {
  if (!ctx.processState.root->GetSubnodeByPath("users")) return;
  ChangeUsers(ctx, [&](ConfigNode* users) {
    bool isChanged = false;
    for (ConfigNode* user : users->Subnodes()) {
      ConfigNode* access = user->FindSubnode("access");
      if (!access) continue;
      // With "||" in place of "|=" the entries after the first hit would be skipped and keep the
      // profile.
      for (ConfigNode* entry : access->Subnodes()) isChanged |= TakeFromList(entry->FindSubnode("profiles"), profile);
    }
    return isChanged;
  });
}

void RequireProfileAllowed(RunContext& ctx, std::string_view profile) {
  if (!IsAllowed(ctx, Right::SeeReports, profile)) RaiseGone(ctx, Error("$lang_messages.ERROR_NO_SUCH_PROFILE"));
}

void RaiseGone(RunContext& ctx, const Error& error) {
  SetNodeInt(ctx.processState.volatileNode, "status", 404);
  throw error;
}

void RequireChangeAllowed(RunContext& ctx) {
  const ProcessState& state = ctx.processState;
  if (state.servesVisitor && (!state.visitorSentForm || !IsAllowed(ctx, Right::Administer))) {
    throw Error("$lang_messages.ERROR_CHANGE_NOT_ALLOWED");
  }
}

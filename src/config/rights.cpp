#include "config/rights.h"

#include "base/errors.h"
#include "config/config_node.h"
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

void RequireProfileAllowed(RunContext& ctx, std::string_view profile) {
  if (IsAllowed(ctx, Right::SeeReports, profile)) return;
  SetNodeInt(ctx.processState.volatileNode, "status", 404);
  throw Error("$lang_messages.ERROR_NO_SUCH_PROFILE");
}

void RequireChangeAllowed(RunContext& ctx) {
  const ProcessState& state = ctx.processState;
  if (state.servesVisitor && (!state.visitorSentForm || !IsAllowed(ctx, Right::Administer))) {
    throw Error("$lang_messages.ERROR_CHANGE_NOT_ALLOWED");
  }
}

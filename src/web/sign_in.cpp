#include "web/sign_in.h"

#include <algorithm>
#include <string>

#include "base/digests.h"
#include "base/encrypted_values.h"
#include "config/config_node.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "web/cookies.h"
#include "web/login_sessions.h"
#include "web/outside_passwords.h"
#include "web/sign_in_guard.h"
#include "web/users.h"
#include "web/web_state.h"

namespace {

constexpr const char* trustedName = "trusted_host_administrator";

// "192.168." trusts a network, "192.168.1.5" one machine. Behind a proxy all visitors have its address: none is
// trusted.
bool IsTrustedHost(RunContext& ctx) {
  const PageRequest& request = *ctx.State<WebState>().request;
  if (request.isForwarded) return false;
  const std::string trusted = GetOption(ctx, "security.trusted_hosts", "");
  for (size_t start = 0; start < trusted.size();) {
    const size_t end = std::min(trusted.find(' ', start), trusted.size());
    const std::string piece = trusted.substr(start, end - start);
    start = end + 1;
    if (piece.empty()) continue;
    if (request.clientAddress == piece || (piece.ends_with('.') && request.clientAddress.starts_with(piece)))
      return true;
  }
  return false;
}

// Nobody can sign in with this name: it is no user of the installation.
ConfigNode* MakeTrustedAdministrator(RunContext& ctx) {
  ConfigNode* user = AddSubnode(ctx, ctx.processState.volatileNode, trustedName);
  SetNodeString(ctx, user, "username", trustedName);
  SetNodeString(ctx, user, "access.0.roles.0", "role_1");
  return user;
}

std::string_view GetField(RunContext& ctx, std::string_view name) {
  ConfigNode* fields = ctx.processState.volatileNode->FindSubnode(ctx, "request");
  ConfigNode* field = fields ? fields->FindSubnode(ctx, name) : nullptr;
  return field ? field->GetText(ctx) : std::string_view();
}

ConfigNode* SignInWithForm(RunContext& ctx, std::string_view username) {
  const std::string password(GetField(ctx, "cgionly_authpassword"));
  int wait = 0;
  if (!CheckUserPassword(ctx, username, password, wait)) {
    SetNodeBool(ctx, ctx.processState.volatileNode, "authentication_failed", true);
    SetNodeInt(ctx, ctx.processState.volatileNode, "sign_in_wait", wait);
    return nullptr;
  }
  ConfigNode* user = FindUser(ctx, username);
  StartLoginSession(ctx, user, password, GetField(ctx, "cgionly_savepasswordcookie") == "true");
  return user;
}

}  // namespace

bool Authenticate(RunContext& ctx, bool isUse) {
  ProcessState& state = ctx.processState;
  SetNodeBool(ctx, state.volatileNode, "authentication_failed", false);
  SetNodeInt(ctx, state.volatileNode, "sign_in_wait", 0);
  const std::string username(GetField(ctx, "cgionly_authusername"));
  const PageRequest& request = *ctx.State<WebState>().request;
  if (IsTrustedHost(ctx)) {
    state.userNode = MakeTrustedAdministrator(ctx);
  } else {
    state.userNode = username.empty() ? FindSessionUser(ctx, isUse) : SignInWithForm(ctx, username);
  }
  const bool hadSession = username.empty() && !GetSessionCookie(request).empty();
  SetNodeString(ctx, state.volatileNode, "authentication_state",
                hadSession ? "session_timed_out" : "not_authenticated");
  if (!state.userNode) return false;

  const std::string name(OptionText(ctx, state.userNode, "username"));
  ctx.State<WebState>().answer.user = name;
  SetMessageParameter(ctx, "authenticated_user", name);
  SetNodeString(ctx, state.volatileNode, "authenticated_user_node_path", state.userNode->GetFullName(ctx));
  SetNodeString(ctx, state.volatileNode, "k", GetFormKey(ctx));
  SelectCurrentLanguage(ctx);
  return true;
}

bool CheckUserPassword(RunContext& ctx, std::string_view username, std::string_view password, int& wait) {
  const WebState& web = ctx.State<WebState>();
  wait = web.guard->Begin(username, web.request->clientAddress, !web.answer.user.empty());
  if (wait != 0) return false;
  bool isRight;
  if (HasOutsidePasswords(ctx)) {
    isRight = CheckOutsidePassword(ctx, username, password);
  } else if (ConfigNode* user = FindUser(ctx, username)) {
    isRight = IsPasswordOfHash(password, GetPasswordHash(ctx, user));
  } else {
    HashPassword(ctx, password);  // takes as long, so that nobody learns which names exist
    isRight = false;
  }
  web.guard->End(isRight);
  return isRight;
}

std::string GetFormKey(RunContext& ctx) {
  return SignText(ctx, "form " + ctx.State<WebState>().answer.user);
}

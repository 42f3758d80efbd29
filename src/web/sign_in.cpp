#include "web/sign_in.h"

#include <algorithm>
#include <string>

#include "base/digests.h"
#include "base/hexadecimal.h"
#include "config/config_node.h"
#include "config/encrypted_values.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "net/host_names.h"
#include "web/client_address.h"
#include "web/cookies.h"
#include "web/login_sessions.h"
#include "web/outside_passwords.h"
#include "web/sign_in_guard.h"
#include "web/users.h"
#include "web/web_state.h"

namespace {

constexpr const char* trustedName = "trusted_host_administrator";

// Whether the browser was led here by an address that nobody else can give to another machine. The name of any other
// web site may stand for this one a moment later, and then the site reads and sends what it likes.
bool HasOwnHost(RunContext& ctx, std::string_view host) {
  if (host.starts_with('[')) return IsClientAddress(host.substr(1, host.find(']') - 1));
  host = host.substr(0, host.find(':'));
  if (IsClientAddress(host)) return true;
  static const std::string fullName = GetFullHostName();  // takes time
  const std::string names[] = {"localhost", GetLocalHostName(), fullName, GetOption(ctx, "server.server_hostname", "")};
  const auto isHost = [&](const std::string& name) { return !name.empty() && EqualsIgnoreCase(host, name); };
  return std::ranges::any_of(names, isHost);
}

// Behind a proxy all visitors have its address: none is trusted.
bool IsTrustedHost(RunContext& ctx) {
  const PageRequest& request = *ctx.State<WebState>().request;
  return !request.isForwarded && ListsAddress(GetOption(ctx, "security.trusted_hosts", ""), request.clientAddress) &&
         HasOwnHost(ctx, request.http.Header("host"));
}

// Nobody can sign in with this name: it is no user of the installation.
ConfigNode* MakeTrustedAdministrator(RunContext& ctx) {
  ConfigNode* user = AddSubnode(ctx.processState.volatileNode, trustedName);
  SetNodeString(user, "username", trustedName);
  SetNodeString(user, "access.0.roles.0", "role_1");
  return user;
}

std::string_view GetField(RunContext& ctx, std::string_view name) {
  ConfigNode* fields = ctx.processState.volatileNode->FindSubnode("request");
  ConfigNode* field = fields ? fields->FindSubnode(name) : nullptr;
  return field ? field->GetText() : std::string_view();
}

ConfigNode* SignInWithForm(RunContext& ctx, std::string_view username) {
  const std::string password(GetField(ctx, "cgionly_authpassword"));
  int wait = 0;
  if (!CheckUserPassword(ctx, username, password, wait)) {
    SetNodeBool(ctx.processState.volatileNode, "authentication_failed", true);
    SetNodeInt(ctx.processState.volatileNode, "sign_in_wait", wait);
    return nullptr;
  }
  ConfigNode* user = FindUser(ctx, username);
  StartLoginSession(ctx, user, password, GetField(ctx, "cgionly_savepasswordcookie") == "true");
  return user;
}

}  // namespace

bool Authenticate(RunContext& ctx, bool isUse) {
  ProcessState& state = ctx.processState;
  SetNodeBool(state.volatileNode, "authentication_failed", false);
  SetNodeInt(state.volatileNode, "sign_in_wait", 0);
  const std::string username(GetField(ctx, "cgionly_authusername"));
  const PageRequest& request = *ctx.State<WebState>().request;
  if (IsTrustedHost(ctx)) {
    state.userNode = MakeTrustedAdministrator(ctx);
  } else {
    state.userNode = username.empty() ? FindSessionUser(ctx, isUse) : SignInWithForm(ctx, username);
  }
  const bool hadSession = username.empty() && !GetSessionCookie(request).empty();
  SetNodeString(state.volatileNode, "authentication_state", hadSession ? "session_timed_out" : "not_authenticated");
  if (!state.userNode) return false;

  const std::string name(OptionText(state.userNode, "username"));
  ctx.State<WebState>().answer.user = name;
  SetMessageParameter(ctx, "authenticated_user", name);
  SetNodeString(state.volatileNode, "authenticated_user_node_path", state.userNode->GetFullName());
  SetNodeString(state.volatileNode, "k", MakeFormKey(ctx));
  SelectCurrentLanguage(ctx);
  return true;
}

bool CheckUserPassword(RunContext& ctx, std::string_view username, std::string_view password, int& wait) {
  const WebState& web = ctx.State<WebState>();
  wait = web.guard->Begin(username, !web.answer.user.empty());
  if (wait != 0) return false;
  bool isRight;
  if (HasOutsidePasswords(ctx)) {
    isRight = CheckOutsidePassword(ctx, username, password);
  } else if (ConfigNode* user = FindUser(ctx, username)) {
    isRight = IsPasswordOfHash(password, GetPasswordHash(user));
  } else {
    HashPassword(password);  // takes as long, so that nobody learns which names exist
    isRight = false;
  }
  web.guard->End(isRight);
  return isRight;
}

// --- The key of forms: random digits, and a signature of them that holds for the user

static constexpr size_t randomDigits = 32;

static std::string SignForm(RunContext& ctx, std::string_view random) {
  return std::string(random) + SignText("form " + std::string(random) + " " + ctx.State<WebState>().answer.user);
}

std::string MakeFormKey(RunContext& ctx) {
  return SignForm(ctx, ToHexadecimal(MakeRandomBytes(randomDigits / 2)));
}

bool IsFormKey(RunContext& ctx, std::string_view key) {
  return key.size() > randomDigits && EqualInConstantTime(key, SignForm(ctx, key.substr(0, randomDigits)));
}

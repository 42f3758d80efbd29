/*
 * Finds out whose request this is, and checks passwords and the keys of forms. Authenticate takes
 * a trusted host first, then a posted user name, then the session, and leaves the user in the
 * process state and the outcome in volatile nodes. Keys are not stored anywhere: they are signed
 * for an owner, which is the signed-in user, or a cookie as long as there is none.
 */
#include "web/sign_in.h"

#include <algorithm>
#include <string>

#include "base/digests.h"
#include "base/hexadecimal.h"
#include "base/ip_address.h"
#include "base/memory_share.h"
#include "config/config_node.h"
#include "config/encrypted_values.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/rights.h"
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

// --- The key of a form: random digits, and a signature of them that holds for one kind of form and one owner

constexpr const char* userForm = "form";
constexpr const char* signInForm = "sign-in form";  // its owner is a cookie
constexpr size_t randomDigits = 32;

std::string MakeRandomDigits() {
  // Each byte gives two digits, so 16 random bytes make the 32 digits.
  return ToHexadecimal(MakeRandomBytes(randomDigits / 2));
}

std::string CompleteKey(const std::string& random, const char* kind, std::string_view owner) {
  // The kind is part of the signed text, so a key from the sign-in form is refused by IsFormKey.
  // The random digits stand in front, readable, because IsKey needs them to compute the signature
  // again.
  return random + SignText(std::string(kind) + " " + random + " " + std::string(owner));
}

std::string MakeKey(const char* kind, std::string_view owner) {
  return CompleteKey(MakeRandomDigits(), kind, owner);
}

bool IsKey(std::string_view key, const char* kind, std::string_view owner) {
  // Cuts off the first 32 characters and computes what the whole key would have to be. A key with
  // nothing behind the digits is refused before that.
  return key.size() > randomDigits &&
         EqualInConstantTime(key, CompleteKey(std::string(key.substr(0, randomDigits)), kind, owner));
}

std::string GetSignInCookieName(RunContext& ctx) {
  // Browsers send cookies to all ports of a host. With the port in the name, two servers on one
  // machine do not overwrite each other's cookie.
  return "kv_sign_in_" + std::to_string(ctx.State<WebState>().request->port);
}

// --- Trusted hosts

// Whether the browser was led here by an address that nobody else can give to another machine. The name of any other
// web site may stand for this one a moment later, and then the site reads and sends what it likes.
bool HasOwnHost(RunContext& ctx, std::string_view host) {
  const size_t port = host.find_last_not_of("0123456789");
  if (port != host.npos && host[port] == ':') host = host.substr(0, port);
  if (host.starts_with('[') && host.ends_with(']')) return IsIPAddress(host.substr(1, host.size() - 2));
  if (IsIPAddress(host)) return true;
  // Static, so it is looked up once per process; a later change of the machine's name is not
  // noticed here.
  static const std::string fullName = GetFullHostName();  // takes time
  const std::string names[] = {"localhost", GetLocalHostName(), fullName, GetOption(ctx, "server.server_hostname", "")};
  // Empty names are skipped, or an unset option would match a request without a Host header.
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

// A missing field and an empty one look the same to the caller.
std::string_view GetField(RunContext& ctx, std::string_view name) {
  ConfigNode* fields = ctx.processState.volatileNode->FindSubnode("request");
  ConfigNode* field = fields ? fields->FindSubnode(name) : nullptr;
  return field ? field->GetText() : std::string_view();
}

ConfigNode* SignInWithForm(RunContext& ctx, std::string_view username) {
  const std::string_view cookie = GetCookie(ctx.State<WebState>().request->http, GetSignInCookieName(ctx));
  // Tested before the password: a post without the matching cookie and key never reaches
  // CheckUserPassword, and so does not count as an attempt.
  if (cookie.empty() || !IsKey(GetField(ctx, "cgionly_key"), signInForm, cookie)) {
    SetNodeBool(ctx.processState.volatileNode, "sign_in_form_unknown", true);
    return nullptr;
  }
  const std::string password(GetField(ctx, "cgionly_authpassword"));
  int wait = 0;
  if (!CheckUserPassword(ctx, username, password, wait)) {
    SetNodeBool(ctx.processState.volatileNode, "authentication_failed", true);
    // 0 when the password was tested and wrong. Any other number means that the guard refused
    // before testing it.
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
  // Cleared first, since SignInWithForm sets these nodes only when something goes wrong.
  SetNodeBool(state.volatileNode, "authentication_failed", false);
  SetNodeInt(state.volatileNode, "sign_in_wait", 0);
  SetNodeBool(state.volatileNode, "sign_in_form_unknown", false);
  const std::string username(GetField(ctx, "cgionly_authusername"));
  SetNodeString(state.volatileNode, "typed_username", username);
  const PageRequest& request = *ctx.State<WebState>().request;
  if (IsTrustedHost(ctx)) {
    state.userNode = MakeTrustedAdministrator(ctx);
  } else {
    // A typed name goes before a session: if its password is wrong, nobody is signed in, even when
    // the browser also sent a session cookie.
    state.userNode = username.empty() ? FindSessionUser(ctx, isUse) : SignInWithForm(ctx, username);
  }
  // Tells a visitor whose session cookie no longer helps from one who brought none. It is set
  // before the result is tested, so it is there after a success too.
  const bool hadSession = username.empty() && !GetSessionCookie(request).empty();
  SetNodeString(state.volatileNode, "authentication_state", hadSession ? "session_timed_out" : "not_authenticated");
  if (!state.userNode) return false;
  // Reached only with a user: requests of strangers keep the limit.
  LiftMemoryLimit();

  const std::string name(OptionText(state.userNode, "username"));
  // Has to be set before MakeFormKey below, which signs for this name. A key signed for an empty
  // owner would be refused when the form comes back.
  ctx.State<WebState>().answer.user = name;
  SetMessageParameter(ctx, "authenticated_user", name);
  SetNodeString(state.volatileNode, "authenticated_user_node_path", state.userNode->GetFullName());
  SetNodeString(state.volatileNode, "k", MakeFormKey(ctx));
  SelectCurrentLanguage(ctx);
  return true;
}

static bool IsPasswordOf(RunContext& ctx, std::string_view username, std::string_view password) {
  // Where outside passwords are in use they alone decide; the stored hash is not tried as a second
  // chance.
  if (HasOutsidePasswords(ctx)) return CheckOutsidePassword(ctx, username, password);
  if (ConfigNode* user = FindUser(ctx, username)) return IsPasswordOfHash(password, GetPasswordHash(user));
  HashPassword(password);  // takes as long, so that nobody learns which names exist
  return false;
}

bool CheckUserPassword(RunContext& ctx, std::string_view username, std::string_view password, int& wait) {
  const WebState& web = ctx.State<WebState>();
  wait = 0;
  if (!web.request) return IsPasswordOf(ctx, username, password);  // who types commands could read the file of users
  const std::string network = GetNetwork(web.request->clientAddress);
  // One of three is enough: somebody is already signed in with this request, this name has signed
  // in from the same network, or the browser carries the mark made for this name.
  const bool isKnown = !web.answer.user.empty() || HasSignedInFrom(network, username) ||
                       EqualInConstantTime(GetBrowserMark(*web.request), MakeBrowserMark(username));
  // A wait other than 0 ends the check before the password is looked at, and without End. After a
  // 0, End has to follow with the result.
  wait = web.guard->Begin(username, isKnown);
  if (wait != 0) return false;
  const bool isRight = IsPasswordOf(ctx, username, password);
  web.guard->End(isRight);
  // Makes the next attempt for this name from this network a known one. Wrong passwords leave no
  // such note.
  if (isRight) NoteSignInFrom(network, username);
  return isRight;
}

std::string MakeFormKey(RunContext& ctx) {
  return MakeKey(userForm, ctx.State<WebState>().answer.user);
}

bool IsFormKey(RunContext& ctx, std::string_view key) {
  // The owner is the present user, so Authenticate has to have run. A key that was made for one
  // user fails for another.
  return IsKey(key, userForm, ctx.State<WebState>().answer.user);
}

std::string MakeSignInKey(RunContext& ctx) {
  const std::string name = GetSignInCookieName(ctx);
  std::string cookie(GetCookie(ctx.State<WebState>().request->http, name));
  // A cookie that is already there is kept, so that sign-in pages open in other tabs stay valid:
  // their keys differ in the random digits but have the same owner.
  if (cookie.empty()) {
    cookie = MakeRandomDigits();
    SetCookie(ctx, name, cookie);
  }
  return MakeKey(signInForm, cookie);
}

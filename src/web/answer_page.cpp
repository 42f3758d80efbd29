// From a request to its page: the way that every request takes, in this order. What an address or a form says means
// nothing before it is known who sent it.

#include <algorithm>
#include <ctime>

#include "base/digests.h"
#include "base/errors.h"
#include "base/hexadecimal.h"
#include "base/memory_share.h"
#include "base/secrets.h"
#include "config/config_node.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/rights.h"
#include "web/access_log.h"
#include "web/compression.h"
#include "web/cookies.h"
#include "web/display_page.h"
#include "web/page_request.h"
#include "web/peer_query.h"
#include "web/sent_form.h"
#include "web/setup.h"
#include "web/sign_in.h"
#include "web/sign_in_guard.h"
#include "web/view_address.h"
#include "web/web_state.h"

namespace {

// The fields of the sign-in form begin like this; pages don't see them.
constexpr std::string_view signInPrefix = "cgionly_";

std::string_view Find(const AddressFields& fields, std::string_view name) {
  const auto found = std::ranges::find(fields, name, &AddressFields::value_type::first);
  return found == fields.end() ? std::string_view() : found->second;
}

// Pages read fields as nodes: the last value, and all of them below it as "0", "1", ... The names come from outside:
// each is one name, never a path.
void MakeFieldNodes(RunContext& ctx, const char* group, const AddressFields& fields) {
  ConfigNode* volatileNode = ctx.processState.volatileNode;
  ConfigNode* parent = volatileNode->FindSubnode(group);
  if (parent) parent->DeleteAllSubnodes();
  if (!parent) parent = AddSubnode(volatileNode, group);
  for (const auto& [name, value] : fields) {
    ConfigNode* field = parent->FindSubnode(name);
    if (!field) field = AddSubnode(parent, name);
    field->SetStringValue(value);
    AddSubnode(field, std::to_string(field->GetSubnodeCount()), value);
  }
}

// For pages of one's own: volatile.cookies.
AddressFields GetForeignCookies(const HttpRequest& request) {
  AddressFields cookies;
  for (const auto& [name, value] : ReadCookies(request)) {
    if (!name.empty() && !name.starts_with(ownCookiePrefix)) cookies.emplace_back(name, value);
  }
  return cookies;
}

// --- Who may see which page: the group "pages"

struct PageRules {
  bool isOpen = false;       // to everybody
  bool isForUsers = false;   // to everybody who has signed in, not only to administrators
  bool loadsItself = false;  // which does not keep a session alive
  std::string settings;      // options of the profile that its form changes
};

PageRules ReadRules(RunContext& ctx, std::string_view page) {
  ConfigNode* pages = ctx.processState.root->GetSubnodeByPath("pages");
  ConfigNode* rules = pages ? pages->FindSubnode(page) : nullptr;
  const std::string_view visitors = OptionText(rules, "visitors");
  return {visitors == "all", visitors == "users", OptionBool(rules, "loads_itself", false),
          std::string(OptionText(rules, "settings"))};
}

[[noreturn]] void Refuse(RunContext& ctx, int status, const char* message) {
  SetNodeInt(ctx.processState.volatileNode, "status", status);
  throw Error(message);
}

void ChooseProfile(RunContext& ctx, std::string_view name) {
  ProcessState& state = ctx.processState;
  RequireProfileAllowed(ctx, name);
  state.profile = IsProfileName(name) ? state.profiles->GetSubnodeByPath(name) : nullptr;
  if (!state.profile) Refuse(ctx, 404, "$lang_messages.ERROR_NO_SUCH_PROFILE");
  SelectCurrentLanguage(ctx);
}

// --- Forms

// The sign-in page takes the place of the one that was asked for. What was typed into a form there travels along in
// hidden fields, and is used after the sign-in; passwords are not repeated.
void ShowSignIn(RunContext& ctx, const PageRequest& request, AddressFields form) {
  const auto isOwn = [](const auto& field) { return field.first.starts_with(signInPrefix); };
  const auto isPassword = [](const auto& field) { return IsSecretName(field.first) && !field.second.empty(); };
  const bool wasIncomplete = !Find(form, "cgionly_incomplete").empty();
  std::erase_if(form, isOwn);
  if (std::ranges::any_of(form, isPassword) || wasIncomplete) form = {{"cgionly_incomplete", "true"}};
  MakeFieldNodes(ctx, "request", form);
  if (!request.http.Query().empty()) SetNodeInt(ctx.processState.volatileNode, "status", 403);
  DisplayCgiPage(ctx, "authentication");
}

// What is left to do with a form when its sender has signed in with it. False when that is nothing.
bool ContinueForm(RunContext& ctx, AddressFields& form) {
  const bool wasIncomplete = !Find(form, "cgionly_incomplete").empty();
  std::erase_if(form, [](const auto& field) { return field.first.starts_with(signInPrefix); });
  SetNodeBool(ctx.processState.volatileNode, "nothing_saved", wasIncomplete);
  return wasIncomplete || IsFormKey(ctx, Find(form, "k"));
}

// --- The request

// A browser that gets a file stays where it was, on the page for signing in: so it is led to the report itself.
AddressFields GetAddressOfPage(AddressFields address) {
  std::erase_if(address, [](const auto& field) { return field.first == "as"; });
  return address;
}

void LeadTo(WebState& web, const AddressFields& address) {
  web.answer.status = 303;
  web.answer.headers += "Location: " + BuildAddress(address) + "\r\nCache-Control: no-store\r\n";
}

void ShowPage(RunContext& ctx, const PageRequest& request, AddressFields form) {
  ProcessState& state = ctx.processState;
  WebState& web = ctx.State<WebState>();
  std::string page(Find(web.address, "dp"));
  if (page.empty()) page = "index";
  const PageRules rules = ReadRules(ctx, page);

  if (!IsSetUp(ctx) && !rules.isOpen) {
    state.visitorSentForm = request.http.method == "POST";
    MakeFieldNodes(ctx, "request", form);
    return DisplayCgiPage(ctx, "setup");
  }
  const bool loadsItself = rules.loadsItself || !request.http.Header("x-loads-itself").empty();
  const bool isSignedIn = Authenticate(ctx, !loadsItself);
  if (rules.isOpen) return DisplayCgiPage(ctx, page);
  if (!isSignedIn) return ShowSignIn(ctx, request, std::move(form));

  if (!Find(form, "cgionly_authusername").empty()) {
    if (!ContinueForm(ctx, form)) return LeadTo(web, GetAddressOfPage(web.address));
  } else if (request.http.method == "POST" && !IsFormKey(ctx, Find(form, "k"))) {
    Refuse(ctx, 403, "$lang_messages.ERROR_FORM_KEY");
  }
  state.visitorSentForm = request.http.method == "POST" && !OptionBool(state.volatileNode, "nothing_saved", false);
  MakeFieldNodes(ctx, "request", form);

  if (!rules.isForUsers && !IsAllowed(ctx, Right::Administer)) {
    Refuse(ctx, 403, "$lang_messages.ERROR_PAGE_NOT_ALLOWED");
  }
  const std::string_view profile = Find(web.address, "p");
  const bool changesSettings = state.visitorSentForm && !rules.settings.empty() && IsAllowed(ctx, Right::Administer);
  if (changesSettings && IsProfileName(profile)) LockSettings(ctx, profile);
  if (!profile.empty()) ChooseProfile(ctx, profile);
  if (changesSettings && state.profile) ApplySettings(ctx, form, rules.settings);
  if (request.pageInstead.empty()) return DisplayCgiPage(ctx, page);
  SetNodeInt(state.volatileNode, "status", 503);  // a program that asked for a file must not take this for it
  DisplayCgiPage(ctx, request.pageInstead);
}

// Begins a run as on the command line, and tells its scripts what the address and the form say.
void BeginRun(RunContext& ctx, const PageRequest& request, const AddressFields& form) {
  ProcessState& state = ctx.processState;
  state.SetUpRoot(ctx);
  ApplyPermissions(ctx);  // somebody may have changed the preferences since the last page
  state.servesVisitor = true;
  SetBuiltinScriptGlobals(ctx, std::string(request.http.Header("host")),
                          std::string(request.http.Header("user-agent")));
  SetNodeBool(state.volatileNode, "nothing_saved", false);
  SetNodeString(state.volatileNode, "authenticated_user", "");
  SetNodeString(state.volatileNode, "visitor_address", request.clientAddress);
  MakeFieldNodes(ctx, "page", ctx.State<WebState>().address);
  MakeFieldNodes(ctx, "request", form);
  MakeFieldNodes(ctx, "cookies", GetForeignCookies(request.http));
  SetNodeString(state.volatileNode, "once", ToHexadecimal(MakeRandomBytes(16)));
}

void Answer(RunContext& ctx, const PageRequest& request) {
  WebState& web = ctx.State<WebState>();
  if (IsPeerQuery(request.http)) {
    static_cast<HttpAnswer&>(web.answer) = AnswerPeerQuery(ctx, request);
    return;
  }
  const std::optional<AddressFields> address = ParseAddress(request.http.Query());
  if (!address) {
    static_cast<HttpAnswer&>(web.answer) = MakePlainPage(
        400, "Bad Request", "This address holds characters that no address has. <a href=\"?\">To the profiles</a>");
    return;
  }
  if (const auto merged = MergeFormFields(*address)) return LeadTo(web, *merged);
  web.address = *address;
  const AddressFields form = request.http.method == "POST" ? ParseForm(request.http.body) : AddressFields();
  BeginRun(ctx, request, form);
  AnswerOnce(ctx, Find(form, "once"), [&] { ShowPage(ctx, request, form); });
}

// Whatever a stranger sends, it is he who can put it right: nobody has to look after the server.
void AnswerWithinLimit(RunContext& ctx, const PageRequest& request) {
  try {
    Answer(ctx, request);
  } catch (const std::bad_alloc&) {
    if (!IsMemoryLimited()) throw;
    static_cast<HttpAnswer&>(ctx.State<WebState>().answer) =
        MakePlainPage(413, "Content Too Large",
                      "The form is larger than this server takes from somebody who has not signed in. <a href=\"?\" "
                      "target=\"_blank\">Sign in</a>, then come back here, reload this page and let your browser send "
                      "the form again.");
  }
}

}  // namespace

PageAnswer AnswerPageRequest(const PageRequest& request, SignInGuard& guard) {
  tzset();  // somebody may have changed the time zone of the machine
  ProcessState state;
  RunContext ctx(state);
  WebState& web = ctx.State<WebState>();
  web.request = &request;
  web.guard = &guard;
  try {
    TranslateExceptions([&] { AnswerWithinLimit(ctx, request); });
  } catch (const EndOfRun&) {
  } catch (const Error& error) {
    DisplayAlert(ctx, error);
  }
  CompressPage(request.http, web.answer);
  if (!guard.IsPutOff()) WriteAccessLogLine(request, web.answer);
  return std::move(web.answer);
}

// Built-ins with which pages let people in and out, and look after the users.

#include "base/errors.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/rights.h"
#include "script/interp/builtin.h"
#include "web/login_sessions.h"
#include "web/setup.h"
#include "web/sign_in.h"
#include "web/users.h"
#include "web/web_state.h"

namespace {

// What changes something is done by forms alone.
void RequireForm(RunContext& ctx) {
  if (!ctx.processState.visitorSentForm) throw Error("$lang_messages.ERROR_CHANGE_NOT_ALLOWED");
}

Value SetUpInstallation(Call& call) {
  RequireForm(call.ctx);
  return SetUp(call.ctx, call.Text(0), call.Text(1), call.Text(2));
}

// authenticate(username, password, verify_only): whether the password is right. Without verify_only a page also signs
// in.
Value AuthenticateUser(Call& call) {
  const std::string username(call.Text(0));
  const std::string password(call.Text(1));
  const bool verifyOnly = call.Bool(2);
  if (call.ctx.processState.servesVisitor) RequireForm(call.ctx);
  int wait = 0;
  const bool isRight = CheckUserPassword(call.ctx, username, password, wait);
  if (isRight && !verifyOnly) StartLoginSession(call.ctx, FindUser(call.ctx, username), password, false);
  return isRight;
}

// For the field "cgionly_key" of the sign-in form.
Value GetSignInKey(Call& call) {
  return MakeSignInKey(call.ctx);
}

Value Logout(Call& call) {
  RequireForm(call.ctx);
  EndLoginSession(call.ctx);
  return {};
}

// Of the user himself. His other sessions end.
Value ChangePassword(Call& call) {
  RunContext& ctx = call.ctx;
  const std::string current(call.Text(0));
  const std::string password(call.Text(1));
  RequireForm(ctx);
  const std::string username = ctx.State<WebState>().answer.user;
  int wait = 0;
  if (!CheckUserPassword(ctx, username, current, wait)) {
    return wait == 0 ? GetMessageText(ctx, "$lang_messages.PASSWORD_WRONG")
                     : GetMessageText(ctx, "$lang_messages.PASSWORD_WAIT", {std::to_string(wait)});
  }
  if (password.empty()) return GetMessageText(ctx, "$lang_messages.USER_NEEDS_PASSWORD");
  if (IsAllowed(ctx, Right::Administer)) {
    if (std::string problem = CheckPassword(ctx, password); !problem.empty()) return problem;
  }
  ChangeUsers(ctx, [&](ConfigNode*) {
    ConfigNode* user = FindUser(ctx, username);
    if (user) SetPassword(user, password);
    return user != nullptr;
  });
  ConfigNode* user = FindUser(ctx, username);
  if (!user) return GetMessageText(ctx, "$lang_messages.USER_IS_GONE", {username});
  StartLoginSession(ctx, user, password, false);
  return {};
}

std::vector<std::string> GetTexts(RunContext& ctx, std::string_view path) {
  std::vector<std::string> texts;
  if (ConfigNode* list = ctx.processState.root->GetSubnodeByPath(path)) {
    for (ConfigNode* entry : list->Subnodes()) texts.emplace_back(entry->GetText());
  }
  return texts;
}

// save_user(old name, username, role, profiles, password, seen role, seen profiles): the profiles are paths whose
// subnodes are their names, "*" for all. What was seen is what the form was made with. The old name is "" for a new
// user. "volatile.settings_kept" says whether others had changed the user meanwhile.
Value SaveUserSettings(Call& call) {
  RunContext& ctx = call.ctx;
  const std::string oldName(call.Text(0));
  const UserSettings settings{std::string(call.Text(1)), std::string(call.Text(2)), GetTexts(ctx, call.Text(3)),
                              std::string(call.Text(4))};
  const UserSettings seen{"", std::string(call.Text(5)), GetTexts(ctx, call.Text(6)), ""};
  RequireChangeAllowed(ctx);
  const std::string self = ctx.State<WebState>().answer.user;
  bool keepsOthers = false;
  const std::string problem = SaveUser(ctx, oldName, settings, seen, &keepsOthers);
  SetNodeBool(ctx.processState.volatileNode, "settings_kept", keepsOthers);
  // His session ended with his old password.
  if (problem.empty() && oldName == self && !settings.password.empty()) {
    StartLoginSession(ctx, FindUser(ctx, settings.username), settings.password, false);
  }
  return problem;
}

Value RemoveUser(Call& call) {
  const std::string username(call.Text(0));
  RequireChangeAllowed(call.ctx);
  return DeleteUser(call.ctx, username);
}

// is_allowed('administer', ''), is_allowed('see_reports', 'web_shop')
Value IsUserAllowed(Call& call) {
  const std::string_view what = call.Text(0);
  if (what == "see_reports") return IsAllowed(call.ctx, Right::SeeReports, call.Text(1));
  if (what != "administer") throw PlainError("is_allowed() knows 'see_reports' and 'administer'");
  return IsAllowed(call.ctx, Right::Administer);
}

const BuiltinFamily userBuiltins{
    {"set_up", SetUpInstallation}, {"authenticate", AuthenticateUser}, {"logout", Logout},
    {"sign_in_key", GetSignInKey}, {"set_password", ChangePassword},   {"save_user", SaveUserSettings},
    {"delete_user", RemoveUser},   {"is_allowed", IsUserAllowed},
};

}  // namespace

#pragma once

#include <string>
#include <string_view>

class RunContext;

// Finds out who sent the request of the run, and makes him the user of the run: a trusted host, somebody who has just
// filled in the sign-in form, or the owner of a session. False when it is nobody; "volatile.authentication_state",
// "...authentication_failed", "...sign_in_wait" (seconds) and "...sign_in_form_unknown" tell the sign-in page why.
// `isUse` as in FindSessionUser.
bool Authenticate(RunContext& ctx, bool isUse);

// Whether the password is that of the user. `wait` receives the number of seconds after which one may be tried again,
// when there were too many wrong ones; then the password was not looked at.
bool CheckUserPassword(RunContext& ctx, std::string_view username, std::string_view password, int& wait);

// What the hidden field "k" of each form must hold, so that no other site can send one in the user's name. It is
// another text each time, for the length of compressed pages tells about texts that stay the same.
std::string MakeFormKey(RunContext& ctx);
bool IsFormKey(RunContext& ctx, std::string_view key);

// The same for "cgionly_key" of the sign-in form, or another site could sign the browser in under a name of its own. It
// holds with a cookie that the browser gets with the form.
std::string MakeSignInKey(RunContext& ctx);

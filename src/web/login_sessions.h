#pragma once

#include <string_view>

class ConfigNode;
class RunContext;

// Who has signed in gets a cookie with the random name of a small file. It says who he is and for how long the sign-in
// lasts without a request; its time is when it ends. A new password ends all sessions that began with the old one.

// Begins a session for the user, in place of the one that the request belongs to. With `isLasting` it goes on for a
// month and survives the browser. The password is kept, encrypted, only where an outside program has to check it again.
// Without a request there is no session.
void StartLoginSession(RunContext& ctx, ConfigNode* user, std::string_view password, bool isLasting);

// The user whose session the request belongs to; null when there is none. `isUse`: somebody asked for the page, and the
// session goes on; a page that loads itself does not count.
ConfigNode* FindSessionUser(RunContext& ctx, bool isUse);

// Ends the session of the request, and the cookie.
void EndLoginSession(RunContext& ctx);

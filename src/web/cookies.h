#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "web/page_request.h"

class RunContext;

// Those that the browser sent with the request, with their values.
std::vector<std::pair<std::string_view, std::string_view>> ReadCookies(const HttpRequest& request);
// The value of one; "" without such a cookie.
std::string_view GetCookie(const HttpRequest& request, std::string_view name);

// Adds a cookie to the answer of the run. It lives so many seconds; with 0 until the browser closes, and with less it
// is deleted at once. It belongs to the host of the address that the browser knows, unless "server.cookie_domain" names
// a domain: what a proxy calls this server means nothing to the browser. Nor does the path: the cookie is for the
// folder of the address, and other folders behind the proxy may belong to other servers.
void SetCookie(RunContext& ctx, const std::string& name, const std::string& value, int64_t lifetime = 0);

// Names of the program's own cookies begin with this. They are keys: no page reads them.
inline constexpr std::string_view ownCookiePrefix = "kv_";
// The cookie that holds the id of a login session. Servers on other ports of the machine have others.
std::string GetAuthSessionCookieName(int port);
std::string_view GetSessionCookie(const PageRequest& request);

// The cookie by which a user is known before he signs in: see sign_in_guard.h.
std::string GetBrowserMarkCookieName(int port);
std::string_view GetBrowserMark(const PageRequest& request);

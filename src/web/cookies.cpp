/*
 * Takes cookies out of a request's headers and adds new ones to the answer. Reading copies
 * nothing: names and values are views into the request's header strings, so they hold only while
 * that request stays unchanged. Writing appends a Set-Cookie line to the headers that the run's
 * WebState collects.
 */
#include "web/cookies.h"

#include <algorithm>

#include "base/errors.h"
#include "config/node_access.h"
#include "web/web_state.h"

std::vector<std::pair<std::string_view, std::string_view>> ReadCookies(const HttpRequest& request) {
  std::vector<std::pair<std::string_view, std::string_view>> cookies;
  for (const auto& [header, value] : request.headers) {
    if (header != "cookie") continue;
    for (std::string_view rest = value; !rest.empty();) {
      // With "a=1; b=2" this takes "a=1", and the next round starts at " b=2", whose blank goes
      // below. The last piece has no semicolon after it, so min keeps the cut within rest.
      std::string_view cookie = rest.substr(0, rest.find(';'));
      rest.remove_prefix(std::min(cookie.size() + 1, rest.size()));
      cookie.remove_prefix(std::min(cookie.find_first_not_of(' '), cookie.size()));
      const size_t equals = cookie.find('=');
      // Cuts at the first equals sign, so "a=b=c" gives a the value "b=c". A piece without one is
      // left out.
      if (equals != cookie.npos) cookies.emplace_back(cookie.substr(0, equals), cookie.substr(equals + 1));
    }
  }
  return cookies;
}

std::string_view GetCookie(const HttpRequest& request, std::string_view name) {
  for (const auto& [cookie, value] : ReadCookies(request)) {
    // The first one wins when several have this name.
    if (cookie == name) return value;
  }
  return {};
}

void SetCookie(RunContext& ctx, const std::string& name, const std::string& value, int64_t lifetime) {
  const std::string domain = GetOption(ctx, "server.cookie_domain", "");
  // What would begin another attribute or header.
  const std::string text = name + value + domain;
  if (Contains(text, ';') || HasControlCharacter(text)) throw Error("$lang_messages.ERROR_INVALID_COOKIE", {name});
  WebState& web = ctx.State<WebState>();
  std::string header = "Set-Cookie: " + name + "=" + value + "; HttpOnly; SameSite=Lax";
  if (lifetime != 0) header += "; Max-Age=" + std::to_string(std::max<int64_t>(lifetime, 0));
  if (!domain.empty()) header += "; Domain=" + domain;
  if (web.request && web.request->isSecure) header += "; Secure";
  web.answer.headers += header + "\r\n";
}

std::string GetAuthSessionCookieName(int port) {
  return std::string(ownCookiePrefix) + "authsessionid_" + std::to_string(port);
}

std::string_view GetSessionCookie(const PageRequest& request) {
  return GetCookie(request.http, GetAuthSessionCookieName(request.port));
}

std::string GetBrowserMarkCookieName(int port) {
  return std::string(ownCookiePrefix) + "known_" + std::to_string(port);
}

std::string_view GetBrowserMark(const PageRequest& request) {
  return GetCookie(request.http, GetBrowserMarkCookieName(request.port));
}

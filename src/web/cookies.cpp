#include "web/cookies.h"

#include <algorithm>

#include "config/node_access.h"
#include "foundation/errors.h"
#include "foundation/ip_address.h"
#include "web/web_state.h"

// A character that would begin another attribute or header.
static bool HasForbiddenCharacter(std::string_view text) {
  return std::ranges::any_of(text, [](unsigned char c) { return c < ' ' || c == 127 || c == ';'; });
}

static bool IsHostNameCharacter(unsigned char c) {
  return isalnum(c) || c == '.' || c == '-' || c == '_';
}

sstring GetCookieDomain(RunContext& ctx) {
  sstring domain = GetOption(ctx, "server.cookie_domain", "");
  if (!domain.empty()) return domain;
  const WebState& web = ctx.State<WebState>();
  std::string_view host = web.forwardedHost.empty() ? std::string_view(web.requestHost) : std::string_view(web.forwardedHost);
  host = host.substr(0, host.find(':'));
  bool isName = host.find('.') != host.npos && std::ranges::all_of(host, IsHostNameCharacter);
  return isName && !IsNumericIPAddress(host) ? sstring(host) : sstring();
}

void BuildSetCookieHeader(RunContext& ctx, const char* name, const char* value, const char* path, const char* expires) {
  for (const char* part : {name, value, path, expires ? expires : ""}) {
    if (HasForbiddenCharacter(part)) RaiseMessage(ctx, "$lang_messages.ERROR_INVALID_COOKIE", {name});
  }
  std::string header = std::string("Set-Cookie: ") + name + "=" + value + "; path=" + path + "; ";
  if (expires) header += std::string("expires=") + expires + "; ";
  sstring domain = GetCookieDomain(ctx);
  if (!domain.empty()) header += std::string("domain=") + domain.c_str() + "; ";
  header += "HttpOnly; SameSite=Lax";
  if (GetOptionBool(ctx, "server.https", false)) header += "; Secure";
  ctx.State<WebState>().extraResponseHeaders += header + "\r\n";
}

/*
 * Takes the text of an HTTP request apart and keeps the pieces in the WebState of the context,
 * where later code finds them. The request line comes first, then each header goes through
 * ReadHeader, which stores it, converts it or passes it on as cookies. Cookies are kept twice, in
 * WebState and as nodes below "cookies" of the volatile node, which must exist by then. Form data
 * is read by a separate call, and GetCGIParameter finds only what that or other code has put into
 * the parameters.
 */
#include "web/request.h"

#include <cstdlib>
#include <cstring>

#include "config/config_node.h"
#include "config/process_state.h"
#include "foundation/errors.h"
#include "foundation/installation.h"
#include "web/web_state.h"

namespace {

// Cuts the line off the front of the text, without its line feed but with a carriage return before
// it. Without a line feed, the rest is the line and the text becomes empty.
std::string_view TakeLine(std::string_view& text) {
  size_t end = text.find('\n');
  std::string_view line = text.substr(0, end);
  text.remove_prefix(end == text.npos ? text.size() : end + 1);
  return line;
}

// Nothing is stored unless both spaces are there. In "GET /a?b HTTP/1.0" they are at 3 and 8, so
// the path is the 4 characters "/a?b", with its query.
bool ReadRequestLine(WebState& request, std::string_view line) {
  size_t target = line.find(' ');
  if (target == line.npos) return false;
  size_t protocol = line.find(' ', target + 1);
  if (protocol == line.npos) return false;
  request.requestMethod = line.substr(0, target);
  request.requestPath = line.substr(target + 1, protocol - target - 1);
  request.requestProtocol = line.substr(protocol + 1);
  return true;
}

void ReadHeader(RunContext& ctx, std::string_view name, const sstring& value) {
  WebState& request = ctx.State<WebState>();
  struct TextHeader {
    std::string_view name;
    sstring WebState::*field;
  };
  static constexpr TextHeader textHeaders[] = {
      {"User-Agent", &WebState::userAgent},
      {"Host", &WebState::requestHost},
      {"X-Forwarded-Host", &WebState::forwardedHost},
      {"Source-IP", &WebState::clientAddress},
      {"Stats-Server-IP", &WebState::serverHostAddress},
  };
  // When one of these headers comes twice, the later value replaces the earlier one.
  for (const TextHeader& header : textHeaders) {
    if (EqualsIgnoreCase(name, header.name)) {
      request.*header.field = value;
      return;
    }
  }
  // The server that hands the request on adds these; it removes them from what a client sent.
  if (EqualsIgnoreCase(name, "Master-PID")) {
    request.masterProcessId = std::strtol(value.c_str(), nullptr, 10);
  } else if (EqualsIgnoreCase(name, "Stats-Server-Port")) {
    request.webServerPort = static_cast<uint16_t>(std::strtoul(value.c_str(), nullptr, 10));
  } else if (EqualsIgnoreCase(name, "LogAnalysisInfoDir")) {
    SetLogAnalysisInfoDirectory(value);
  } else if (EqualsIgnoreCase(name, "Korvane-CGI-Mode")) {
    processSwitches.cgiMode = true;
  } else if (EqualsIgnoreCase(name, "Cookie")) {
    ParseRequestCookies(ctx, value);
  }
}

}  // namespace

void ParseHTTPRequestHeaders(RunContext& ctx, std::string_view text) {
  if (!ReadRequestLine(ctx.State<WebState>(), TakeLine(text))) {
    RaiseMessage(ctx, "$lang_messages.ERROR_INVALID_HTTP_HEADER");
  }
  while (!text.empty()) {
    std::string_view line = TakeLine(text);
    // A blank line has no divider either and is skipped, not taken as the end: the loop runs until
    // the text is used up, so it must hold nothing but the header.
    size_t divider = line.find(": ");
    if (divider == line.npos) continue;
    std::string_view value = line.substr(divider + 2);
    // For an empty value the search gives npos, which the minimum turns into a length that can be
    // removed.
    value.remove_prefix(std::min(value.find_first_not_of(' '), value.size()));
    if (value.ends_with('\r')) value.remove_suffix(1);
    ReadHeader(ctx, line.substr(0, divider), std::string(value));
  }
}

void ParseRequestCookies(RunContext& ctx, std::string_view header) {
  ConfigNode* cookies = ctx.processState.volatileNode->GetSubnodeByPath(ctx, "cookies", IfMissing::Create);
  while (!header.empty()) {
    // The last cookie has no "; " after it, so both minimums keep within the text: "a=1; b=2"
    // gives "a=1", drops 5 characters, then gives "b=2" and leaves nothing.
    size_t end = std::min(header.find("; "), header.size());
    std::string_view piece = header.substr(0, end);
    header.remove_prefix(std::min(end + 2, header.size()));

    size_t equals = piece.find('=');
    if (equals == piece.npos) continue;
    const std::string name(piece.substr(0, equals));
    const std::string_view value = piece.substr(equals + 1);
    ctx.State<WebState>().requestCookies[name] = value;

    // The name comes from outside: it is one name, never a path.
    if (name.empty()) continue;
    ConfigNode* cookie = cookies->FindSubnode(ctx, name);
    if (!cookie) cookie = AddSubnode(ctx, cookies, name.c_str());
    cookie->SetStringValue(ctx, value);
  }
}

std::string DecodeFormValue(std::string_view text) {
  std::string value(text);
  // This must come before the decoding: "a%2Bb+c" becomes "a+b c", while the other order would
  // turn the encoded plus into a space, too.
  for (char& c : value) {
    if (c == '+') c = ' ';
  }
  value = UrlDecode(value);
  // The value ends at its first null character, if decoding has produced one.
  value.resize(std::strlen(value.c_str()));
  return value;
}

// Each field needs a "=", so an empty form raises the error, as does a "&" at the end; the fields
// before it are stored by then. A field with an empty name is skipped, and a repeated name keeps
// its last value.
void ReadPostData(RunContext& ctx, std::string_view form) {
  while (true) {
    size_t end = std::min(form.find('&'), form.size());
    std::string_view field = form.substr(0, end);
    size_t equals = field.find('=');
    if (equals == field.npos) RaiseMessage(ctx, "$lang_messages.ERROR_HTTP_POST_FORMAT");
    if (equals > 0) {
      ctx.State<WebState>().requestParameters[std::string(field.substr(0, equals))] =
          DecodeFormValue(field.substr(equals + 1));
    }
    if (end == form.size()) return;
    form.remove_prefix(end + 1);
  }
}

// A parameter that is missing looks the same to the caller as one that is empty.
sstring GetCGIParameter(RunContext& ctx, std::string_view name) {
  const auto& parameters = ctx.State<WebState>().requestParameters;
  auto found = parameters.find(name);
  return found == parameters.end() ? sstring() : sstring(found->second);
}

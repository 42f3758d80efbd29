/*
 * Reads the head of a request and makes the pieces of answers. The parsers return 0 or the HTTP
 * status to refuse with, which the connection passes on. ParseRequestHead must come first, because
 * GetBodyLength looks at the headers that it has stored under lower-case names. The head is cut up
 * as views and copied into the request, so the request does not depend on the input buffer
 * afterwards.
 */
#include "web/http_message.h"

#include <sys/stat.h>

#include <algorithm>
#include <charconv>
#include <ctime>

#include "base/sstring.h"
#include "config/web_text.h"

namespace {

constexpr size_t longestTarget = 8'000;
constexpr size_t mostHeaders = 100;  // tiny ones take many times their length in memory

// Returns what stands before the divider and leaves in text what follows it: "a: b" cut at ":"
// gives "a" and leaves " b". Without a divider it takes everything and leaves text empty, which is
// how loops over it end.
std::string_view TakeUntil(std::string_view& text, std::string_view divider) {
  const size_t end = text.find(divider);
  const std::string_view piece = text.substr(0, end);
  text.remove_prefix(end == text.npos ? text.size() : end + divider.size());
  return piece;
}

// The characters of methods and header names.
bool IsToken(std::string_view text) {
  // The parameter is unsigned because isalnum is undefined for negative values.
  const auto belongs = [](unsigned char c) {
    return isalnum(c) || std::string_view("!#$%&'*+-.^_`|~").find(static_cast<char>(c)) != std::string_view::npos;
  };
  return !text.empty() && std::ranges::all_of(text, belongs);
}

std::string_view Trim(std::string_view text) {
  constexpr std::string_view blanks = " \t";
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  // For text of blanks alone nothing is left here; npos + 1 is 0, so the result is empty.
  return text.substr(0, text.find_last_not_of(blanks) + 1);
}

// What is left of the line after two cuts must be exactly the version. A further blank, as in "GET
// /a b HTTP/1.1", leaves "b HTTP/1.1" and so gives 400.
int ParseRequestLine(std::string_view line, HttpRequest& request) {
  request.method = TakeUntil(line, " ");
  std::string_view target = TakeUntil(line, " ");
  // A proxy sends the whole address.
  for (std::string_view scheme : {"http://", "https://"}) {
    if (!target.starts_with(scheme)) continue;
    target.remove_prefix(scheme.size());
    target.remove_prefix(std::min(target.find('/'), target.size()));
  }
  request.target = target;
  request.isHttp11 = line == "HTTP/1.1";
  if (!request.isHttp11 && line != "HTTP/1.0") return line.starts_with("HTTP/") ? 505 : 400;
  if (!IsToken(request.method) || !target.starts_with('/') || HasControlCharacter(target)) return 400;
  return target.size() > longestTarget ? 414 : 0;
}

}  // namespace

// The name must be given in lower case, as the headers are stored. The first match counts, and a
// missing header looks the same as an empty one.
std::string_view HttpRequest::Header(std::string_view name) const {
  for (const auto& [headerName, value] : headers) {
    if (headerName == name) return value;
  }
  return {};
}

std::string_view HttpRequest::Path() const {
  return std::string_view(target).substr(0, target.find('?'));
}

std::string_view HttpRequest::Query() const {
  const size_t mark = target.find('?');
  return mark == target.npos ? std::string_view() : std::string_view(target).substr(mark + 1);
}

int ParseRequestHead(std::string_view head, HttpRequest& request) {
  constexpr std::string_view lineEnd = "\r\n";
  if (const int status = ParseRequestLine(TakeUntil(head, lineEnd), request)) return status;
  for (std::string_view line = TakeUntil(head, lineEnd); !line.empty(); line = TakeUntil(head, lineEnd)) {
    const std::string_view name = TakeUntil(line, ":");
    const std::string_view value = Trim(line);
    // The length 3 is needed because the text begins with a zero byte, which would otherwise end
    // it. Lines are split only at CR LF, so a single CR or LF can still be in a value. A blank
    // before the colon fails too, as it is no token character.
    if (!IsToken(name) || value.find_first_of(std::string_view("\0\r\n", 3)) != value.npos) return 400;
    if (request.headers.size() == mostHeaders) return 431;
    request.headers.emplace_back(ToLowerASCII(name), value);
  }
  // HTTP/1.1 needs exactly one Host header; HTTP/1.0 may go without, but two are refused there as
  // well.
  const auto hosts = std::ranges::count(request.headers, "host", &std::pair<std::string, std::string>::first);
  return hosts > 1 || (request.isHttp11 && hosts == 0) ? 400 : 0;
}

int GetBodyLength(const HttpRequest& request, uint64_t& length) {
  length = 0;
  bool isKnown = false;
  for (const auto& [name, value] : request.headers) {
    if (name == "transfer-encoding") return 501;  // whatever it says: a proxy may have understood it
    if (name != "content-length") continue;
    uint64_t number = 0;
    const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
    const bool isNumber = error == std::errc() && end == value.data() + value.size();
    // Repeated lengths must agree: 5 and 5 pass, 5 and 6 give 400, since two readers could
    // otherwise see different ends of the body. Signs, trailing text and numbers beyond 64 bits
    // fail in the check above.
    if (!isNumber || (isKnown && number != length)) return 400;
    length = number;
    isKnown = true;
  }
  return 0;
}

// An open file decides the length even if there is a body; the body counts when fstat fails.
uint64_t HttpAnswer::Length() const {
  struct stat info;
  return fstat(file.Get(), &info) == 0 ? static_cast<uint64_t>(info.st_size) : body.size();
}

std::string GetStatusText(int status) {
  static constexpr std::pair<int, const char*> texts[] = {
      {200, "OK"},
      {303, "See Other"},
      {304, "Not Modified"},
      {400, "Bad Request"},
      {403, "Forbidden"},
      {404, "Not Found"},
      {405, "Method Not Allowed"},
      {408, "Request Timeout"},
      {413, "Content Too Large"},
      {414, "URI Too Long"},
      {429, "Too Many Requests"},
      {431, "Request Header Fields Too Large"},
      {500, "Internal Server Error"},
      {501, "Not Implemented"},
      {503, "Service Unavailable"},
      {504, "Gateway Timeout"},
      {505, "HTTP Version Not Supported"},
  };
  const auto known = std::ranges::find(texts, status, &std::pair<int, const char*>::first);
  // An unlisted status still gets a text, such as "418 Status". Connection::Refuse cuts off the
  // first four characters to get the words, so the number and one blank must stay in front.
  return std::to_string(status) + " " + (known == std::end(texts) ? "Status" : known->second);
}

std::string FormatHttpDate(time_t time) {
  tm utc;
  gmtime_r(&time, &utc);
  char text[40];
  // HTTP wants English names of days and months, and strftime takes them from the locale; the C
  // locale gives them.
  strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", &utc);
  return text;
}

// Title and text go into the page as they stand, so the caller escapes whatever comes from
// outside, as DisplayAlert does.
HttpAnswer MakePlainPage(int status, const std::string& title, const std::string& text) {
  HttpAnswer answer{.status = status};
  answer.headers = "Content-Type: text/html; charset=UTF-8\r\nCache-Control: no-store\r\n";
  answer.body =
      "<!DOCTYPE html>\n<html lang=\"en\">\n<head>\n<meta charset=\"UTF-8\">\n"
      "<meta name=\"viewport\" content=\"width=device-width\">\n<title>" +
      title + " - Korvane</title>\n<style>body { max-width: 40rem; margin: 10vh auto; padding: 1rem; " +
      "color-scheme: light dark; font: 1rem/1.5 system-ui, sans-serif; }</style>\n</head>\n<body>\n<h1>" + title +
      "</h1>\n<p>" + text + "</p>\n</body>\n</html>\n";
  return answer;
}

HttpAnswer MakeBusyPage() {
  return MakePlainPage(503, "Too much to do", "The server has much to do. Try again in a minute.");
}

std::string NameDownload(std::string_view name) {
  return "Content-Disposition: attachment; filename*=UTF-8''" + EncodeForAddress(name) + "\r\n";
}

std::string CleanHeaderValue(std::string_view value) {
  std::string clean(value);
  // "a\r\nb" becomes "ab", so a value cannot begin another header line. As the parameter is
  // unsigned, bytes of UTF-8 from 128 up are kept.
  std::erase_if(clean, [](unsigned char c) { return c < ' ' || c == 127; });
  return clean;
}

/*
 * Answers one request that a web server hands over in environment variables and on standard input.
 * ReadRequest turns these into a PageRequest, AnswerCgi refuses it, sends a file or has a page
 * made, and AnswerCgiRequest writes the result to standard output. The form is checked for its
 * length twice: before it is read, and again to choose the answer.
 */
#include "web/cgi.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "base/directories.h"
#include "base/memory_share.h"
#include "base/sstring.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "reports/mail/file_references.h"
#include "web/client_address.h"
#include "web/page_request.h"
#include "web/run_web_server.h"
#include "web/setup.h"
#include "web/sign_in_guard.h"
#include "web/static_files.h"

namespace {

// A variable that is not set reads like an empty one.
std::string Variable(const char* name) {
  const char* value = getenv(name);
  return value ? value : "";
}

// "HTTP_USER_AGENT=..." is the header "user-agent".
void ReadHeaders(HttpRequest& request) {
  constexpr std::string_view prefix = "HTTP_";
  for (char** variable = environ; *variable; variable++) {
    const std::string_view text = *variable;
    const size_t end = text.find('=');
    if (!text.starts_with(prefix) || end == text.npos) continue;
    std::string name = ReplaceAll(text.substr(prefix.size(), end - prefix.size()), "_", "-");
    request.headers.emplace_back(ToLowerASCII(name), text.substr(end + 1));
  }
}

// Gives 0 when the length is missing or no number, and the largest value when it overflows, which
// then counts as too long.
uint64_t GetBodyLength() {
  return strtoull(Variable("CONTENT_LENGTH").c_str(), nullptr, 10);
}

// Reserves the whole announced length at once, so IsBodyTooLong has to be asked first. A body that
// ends early is shortened to what came.
std::string ReadBody() {
  std::string body(GetBodyLength(), '\0');
  body.resize(fread(body.data(), 1, body.size(), stdin));
  return body;
}

bool IsBodyTooLong(RunContext& ctx) {
  return GetBodyLength() > GetLongestForm(ctx);
}

// "/?dp=report" for a page; for a file, which the query asks for, "/style.css".
std::string GetTarget() {
  std::string query = "?" + Variable("QUERY_STRING");
  // The mark is compared with the "?" already in front of the query.
  if (!query.starts_with(cgiFileMark)) return "/" + query;
  query = TrimTrailingWhitespace(query).substr(cgiFileMark.size());
  // The path begins with "/" in either case: "style.css" after the mark gives "/style.css".
  return query.starts_with('/') ? query : "/" + query;
}

PageRequest ReadRequest(RunContext& ctx) {
  PageRequest request;
  request.http.method = Variable("REQUEST_METHOD");
  request.http.target = GetTarget();
  request.http.isHttp11 = Variable("SERVER_PROTOCOL") != "HTTP/1.0";
  ReadHeaders(request.http);
  // A form that is too long stays unread, and AnswerCgi answers it with 413.
  if (request.http.method == "POST" && !IsBodyTooLong(ctx)) request.http.body = ReadBody();
  request.port = atoi(Variable("SERVER_PORT").c_str());
  const std::string https = Variable("HTTPS");
  // Some web servers set HTTPS to "off" for a plain connection instead of leaving it out.
  request.isSecure = !https.empty() && https != "off";
  request.SetClient(Variable("REMOTE_ADDR"), false, GetOption(ctx, "security.trusted_proxies", ""));
  return request;
}

HttpAnswer AnswerWithFile(RunContext& ctx, const HttpRequest& request) {
  StaticFiles files(GetLogAnalysisInfoDirectory() + "WebServerRoot/", StaticFiles::ReadTypes(ctx));
  HttpAnswer answer = files.Answer(request);
  const std::string path = UrlDecode(request.Path());
  // Only a file that was found gets a name for the download, not an error page or a 304.
  if (answer.status == 200) answer.headers += NameDownload(GetLastPathComponent(path));
  return answer;
}

HttpAnswer AnswerCgi(RunContext& ctx, const PageRequest& request) {
  if (IsBodyTooLong(ctx)) return MakePlainPage(413, "Content Too Large", "The form is larger than this server takes.");
  if (request.http.Path() != "/") return AnswerWithFile(ctx, request.http);
  // Set after the request has been read, so that the allowance comes on top of what the process
  // holds by then.
  LimitMemory(GetOwnMemory() + request.MemoryForStrangers());
  SlowSignInGuard guard(GetNetwork(request.clientAddress));
  return AnswerPageRequest(request, guard);
}

}  // namespace

// Removes the mark, so a second call gives false. KORVANE_NONCGI counts as soon as it is set, even
// to an empty value.
bool TakeCgiMark() {
  constexpr const char* mark = "GATEWAY_INTERFACE";
  const bool isRequest = getenv(mark) && !getenv("KORVANE_NONCGI");
  unsetenv(mark);
  return isRequest;
}

void AnswerCgiRequest(RunContext& ctx) {
  if (!IsSetUp(ctx)) GetSetupCode();  // nobody prints it: it stands in its file
  const PageRequest request = ReadRequest(ctx);
  const HttpAnswer answer = AnswerCgi(ctx, request);
  const bool isUnchanged = answer.status == 304;
  std::string output = "Status: " + GetStatusText(answer.status) + "\r\n" + answer.headers;
  // An answer to HEAD tells the length of the body that it leaves out; a 304 tells none.
  if (!isUnchanged) output += "Content-Length: " + std::to_string(answer.Length()) + "\r\n";
  output += "\r\n";
  const bool wantsBody = request.http.method != "HEAD" && !isUnchanged;
  if (wantsBody) output += answer.body;
  fwrite(output.data(), 1, output.size(), stdout);
  if (!wantsBody) return;
  char buffer[64 << 10];
  // A body in a file follows in pieces of 64 KiB; its end and a failed read both stop the loop.
  for (ssize_t n; (n = read(answer.file.Get(), buffer, sizeof buffer)) > 0;)
    fwrite(buffer, 1, static_cast<size_t>(n), stdout);
}

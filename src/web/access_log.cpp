/*
 * Builds one line for a request and its answer and appends it to the access log, with quoting that
 * keeps each text from outside within its field.
 */
#include "web/access_log.h"

#include <ctime>

#include "base/growing_logs.h"
#include "base/terminal_text.h"
#include "config/installation.h"

// A stranger may send much more.
static std::string Cut(std::string_view text) {
  return std::string(text.substr(0, 2'000));
}

// A text between quotes that cannot end them, nor the line.
static std::string Quote(std::string_view text) {
  std::string quoted = "\"";
  // An empty text becomes "-", so that the field is still there; a"b becomes "a\"b".
  for (const char c : text.empty() ? "-" : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  return TerminalText(TerminalText::WithinLine).Show(quoted + '"');
}

void WriteAccessLogLine(const PageRequest& request, const PageAnswer& answer) {
  const time_t now = time(nullptr);
  tm utc;
  // The time is taken in UTC because the format below has the offset +0000 as fixed text.
  gmtime_r(&now, &utc);
  char date[40];
  strftime(date, sizeof date, "[%d/%b/%Y:%H:%M:%S +0000]", &utc);
  // A user name with a space would count as two fields, so it is quoted; others stand bare.
  const std::string user = answer.user.find(' ') == answer.user.npos ? answer.user : Quote(answer.user);
  const HttpRequest& http = request.http;
  const std::string line = CleanHeaderValue(request.clientAddress) + " - " + (user.empty() ? "-" : user) + " " + date +
                           " " +
                           Quote(http.method + " " + Cut(http.target) + (http.isHttp11 ? " HTTP/1.1" : " HTTP/1.0")) +
                           " " + std::to_string(answer.status) + " " + std::to_string(answer.Length()) + " " +
                           Quote(Cut(http.Header("referer"))) + " " + Quote(Cut(http.Header("user-agent"))) + "\n";

  AppendLogLine(GetLogAnalysisInfoDirectory() + "WebServerAccessLog", line);
}

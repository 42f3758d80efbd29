#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/descriptor.h"

// One request as a client sent it, to the program's own server or to one that runs it as a CGI program.
struct HttpRequest {
  std::string method;
  std::string target;                                        // "/?dp=report&p=site"
  std::vector<std::pair<std::string, std::string>> headers;  // the names in lower case
  std::string body;
  bool isHttp11 = true;

  // "" when there is no such header; the name in lower case.
  std::string_view Header(std::string_view name) const;
  std::string_view Path() const;   // of the target: what stands before its "?"
  std::string_view Query() const;  // what stands behind it
};

// The answer to a request. The header lines that every answer has are added when it is sent.
struct HttpAnswer {
  int status = 200;
  std::string headers;  // further header lines, each with its line end
  std::string body;
  Descriptor file;  // is sent in place of the body
  bool closesConnection = false;

  uint64_t Length() const;  // of the file or the body
};

// Reads the request line and the header lines, with the empty line that ends them. Returns 0, or the status with which
// the request must be refused, and then its text cannot be trusted: the connection has to end.
int ParseRequestHead(std::string_view head, HttpRequest& request);
// Finds out how long the body is. Returns 0 or a status, as above.
int GetBodyLength(const HttpRequest& request, uint64_t& length);

// "404 Not Found"
std::string GetStatusText(int status);
// "Sun, 06 Nov 1994 08:49:37 GMT"
std::string FormatHttpDate(time_t time);

// An answer that needs no template: a short page in the look of all others. The texts are HTML.
HttpAnswer MakePlainPage(int status, const std::string& title, const std::string& text);
// For who has to come again.
HttpAnswer MakeBusyPage();

// The header line with which a browser saves the answer as a file of this name.
std::string NameDownload(std::string_view name);

// The value of a header line that might end the line or begin another one: such characters are left out.
std::string CleanHeaderValue(std::string_view value);

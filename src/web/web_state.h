#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>

#include "foundation/run_context.h"
#include "foundation/sstring.h"


// What web/ keeps for each context: the request that the run serves, and where its page goes.
struct WebState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Web;
  explicit WebState(RunContext&) {}

  // --- The request, from its text or from the environment of a CGI program. Empty on the command line.
  bool cgiRequest = false;         // the run answers a web request, whichever server received it
  bool httpServerRequest = false;  // the built-in server received it

  sstring requestMethod;
  sstring requestPath;  // with the query string
  sstring requestProtocol;
  sstring queryString;
  sstring userAgent;
  sstring referrer;
  sstring requestHost;
  sstring forwardedHost;
  sstring clientAddress;
  sstring remoteUser;

  // The server that hands the request on
  sstring serverHostAddress;  // see ComputeServerHostname
  uint16_t webServerPort = 0;
  long masterProcessId = 0;

  std::map<std::string, std::string, std::less<>> requestCookies;
  std::map<std::string, std::string, std::less<>> requestParameters;  // fields of a posted form

  std::string extraResponseHeaders;  // complete lines for the header of the response, such as cookies

  // --- Page output; see WriteOutput. Whoever sets a buffer takes it away again.
  std::string* pageBuffer = nullptr;
  std::string* requestFilePageBuffer = nullptr;

  // --- URLs and directories of the files that pages refer to; ComputeServerURLs fills them in.
  sstring temporaryDirectoryURL;
  sstring temporaryDirectoryPathname;
  sstring staticURLPrefix;
  sstring pictsDirectoryURL;
  sstring pictsDirectoryPathname;
};

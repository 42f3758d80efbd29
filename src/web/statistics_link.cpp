/*
 * Builds an HTML link to this program from server, port, path and suffix. FindServer takes the
 * first source that yields a host: the option, SERVER_NAME, the request, and at last the machine
 * itself. Port and path depend on whether the program runs by CGI, where it adds no port and may
 * take its path from SCRIPT_NAME.
 */
#include "web/statistics_link.h"

#include <cstdlib>
#include <string>

#include "config/node_access.h"
#include "config/web_text.h"
#include "foundation/installation.h"
#include "foundation/system_facts.h"
#include "web/server_urls.h"
#include "web/web_state.h"

namespace {

struct Server {
  std::string scheme;
  std::string host;
};

// "https://www.example.com/reports" is "https" and "www.example.com". No host when the text is no such address.
Server ParseServer(std::string_view url) {
  const size_t divider = url.find("://");
  // Text such as "/reports" gives an empty host, which tells FindServer to try its next source.
  if (divider == url.npos || divider == 0) return {};
  const std::string_view host = url.substr(divider + 3);
  return {std::string(url.substr(0, divider)), std::string(host.substr(0, host.find('/')))};
}

Server FindServer(RunContext& ctx) {
  const WebState& web = ctx.State<WebState>();
  Server server = ParseServer(GetOption(ctx, "running_statistics_url", ""));
  if (!server.host.empty()) return server;
  if (const char* name = getenv("SERVER_NAME"); name && *name) return {"http", name};
  server = ParseServer(web.requestPath);
  if (!server.host.empty()) return server;
  ComputeServerHostname(ctx);
  return {"http", web.serverHostAddress.c_str()};
}

// ":8988" when the program's own server answers there.
std::string PortOfOwnServer(RunContext& ctx, const std::string& host) {
  if (processSwitches.cgiMode || host.find(':') != host.npos) return "";
  int port = ctx.State<WebState>().webServerPort;
  if (port == 0) port = GetOptionInt(ctx, "server.web_server_port", 80);
  return port == 80 ? "" : ":" + std::to_string(port);
}

std::string ProgramPath(RunContext& ctx) {
  const sstring& executable = GetExecutablePathname();
  const std::string command = executable.substr(executable.rfind('/') + 1).c_str();
  if (!processSwitches.cgiMode) return "/" + command;
  const std::string cgiDirectory = GetOption(ctx, "server.cgi_directory", "");
  const char* script = getenv("SCRIPT_NAME");
  // Nothing is put between the two, so the configured directory has to end with "/".
  return cgiDirectory.empty() && script ? script : cgiDirectory + command;
}

}  // namespace

sstring BuildRunningStatisticsLink(RunContext& ctx, const sstring& suffix) {
  const Server server = FindServer(ctx);
  const std::string url =
      server.scheme + "://" + server.host + PortOfOwnServer(ctx, server.host) + ProgramPath(ctx) + suffix.c_str();
  // Escaped as a whole, for it stands both in a quoted attribute and in the text of the link.
  const std::string shown = EscapeForPage(url);
  return "<a href=\"" + shown + "\">" + shown + "</a>";
}

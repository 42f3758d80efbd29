#include "web/cgi.h"

#include <cstdlib>

#include "foundation/installation.h"
#include "web/web_state.h"

static sstring Variable(const char* name, const char* whenMissing = "") {
  const char* value = getenv(name);
  return value ? value : whenMissing;
}

static bool HasCgiVariables() {
  for (const char* name : {"HTTP_HOST", "HTTP_REFERER", "REMOTE_HOST", "QUERY_STRING", "REMOTE_USER", "HTTP_COOKIE"}) {
    if (getenv(name)) return true;
  }
  return false;
}

void ReadCgiEnvironment(RunContext& ctx, bool noncgi) {
  WebState& web = ctx.State<WebState>();
  web.userAgent = Variable("HTTP_USER_AGENT", "unknown");
  web.referrer = Variable("HTTP_REFERER", "unknown");
  web.requestHost = Variable("HTTP_HOST");
  web.clientAddress = Variable("REMOTE_HOST", Variable("REMOTE_ADDR", "unknown").c_str());
  web.remoteUser = Variable("REMOTE_USER");
  web.queryString = Variable("QUERY_STRING");

  web.cgiRequest = !noncgi && !getenv("KORVANE_NONCGI") && HasCgiVariables();
  processSwitches.cgiMode = web.cgiRequest;
  ctx.printToConsole = !web.cgiRequest;
}

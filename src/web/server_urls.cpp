/*
 * Fills in the URLs and pathnames of the temporary directory and its picts directory, and creates
 * both. CGI mode takes them from settings, the server's own mode uses fixed places. The picts
 * values are made by appending, so the slash at the end has to be there first.
 */
#include "web/server_urls.h"

#include "base/directories.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/process_state.h"
#include "web/web_state.h"

// Behind another web server its administrator says where such files go. The server may also say it itself, below
// "webvars".
static sstring CgiSetting(RunContext& ctx, const sstring& name) {
  // The node counts as soon as it exists, even with an empty text. The option is read only when
  // there is no node.
  ConfigNode* fromServer = ctx.processState.root->GetSubnodeByPath("webvars." + name);
  return fromServer ? fromServer->GetStringValue() : GetOption(ctx, ("server." + name), "");
}

void ComputeServerURLs(RunContext& ctx) {
  WebState& web = ctx.State<WebState>();
  if (processSwitches.cgiMode) {
    web.temporaryDirectoryURL = CgiSetting(ctx, "temporary_directory_url");
    web.temporaryDirectoryPathname = CgiSetting(ctx, "temporary_directory_pathname");
    // "/tmp" becomes "/tmp/", but an empty URL stays empty: the pictures then have the relative
    // URL "picts/" instead of one from the root of the host.
    if (!web.temporaryDirectoryURL.empty() && !web.temporaryDirectoryURL.ends_with('/'))
      web.temporaryDirectoryURL += "/";
    if (!web.temporaryDirectoryPathname.ends_with('/')) web.temporaryDirectoryPathname += "/";
  } else {
    web.temporaryDirectoryURL = "/";
    // Matches the URL "/": a file WebServerRoot/picts/a.png is found as /picts/a.png.
    web.temporaryDirectoryPathname = GetLogAnalysisInfoDirectory() + "WebServerRoot/";
  }
  web.pictsDirectoryURL = web.temporaryDirectoryURL + "picts/";
  web.pictsDirectoryPathname = web.temporaryDirectoryPathname + "picts/";

  const unsigned permissions = PermissionsOption(ctx, "security.server_directory_permissions");
  CreateDirectoryPath(web.temporaryDirectoryPathname, false, permissions);
  CreateDirectoryPath(web.pictsDirectoryPathname, false, permissions);
  SetNodeString(ctx.processState.internal, "picts_directory", web.pictsDirectoryPathname);
}

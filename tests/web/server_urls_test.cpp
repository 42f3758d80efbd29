/*
 * Computes the addresses and directories for temporary files and pictures twice, first as the
 * program's own web server and then in CGI mode. The configured preferences matter only in the
 * second case, where another server delivers the files.
 */
#include "web/server_urls.h"

#include <gtest/gtest.h>

#include "config/node_access.h"
#include "support/test_context.h"
#include "web/web_state.h"

TEST(ServerUrls, DependOnWhoseWebServerItIs) {
  TestContext test;
  WebState& web = test.ctx.State<WebState>();
  const std::string directory = test.installation.Path() + "files";
  SetNodeString(test.state.preferences, "server.temporary_directory_url", "/tmp-files");
  SetNodeString(test.state.preferences, "server.temporary_directory_pathname", directory);

  ComputeServerURLs(test.ctx);
  EXPECT_EQ(web.temporaryDirectoryURL, "/");
  EXPECT_EQ(web.pictsDirectoryPathname, (test.installation.Path() + "WebServerRoot/picts/").c_str());
  // The directory did not exist in the scratch installation; computing the addresses has created
  // it.
  EXPECT_TRUE(std::filesystem::is_directory(web.pictsDirectoryPathname.c_str()));

  // The switch belongs to the process and not to the context, so it is reset before the checks.
  processSwitches.cgiMode = true;
  ComputeServerURLs(test.ctx);
  processSwitches.cgiMode = false;
  EXPECT_EQ(web.pictsDirectoryURL, "/tmp-files/picts/");
  EXPECT_EQ(web.temporaryDirectoryPathname, (directory + "/").c_str());
}

#include "web/server_urls.h"

#include <gtest/gtest.h>

#include "config/language.h"
#include "config/node_access.h"
#include "support/test_context.h"
#include "support/test_profile.h"
#include "web/web_state.h"

TEST(ServerUrls, DependOnWhoseWebServerItIs) {
  TestContext test;
  WebState& web = test.ctx.State<WebState>();
  const std::string directory = test.installation.Path() + "files";
  SetNodeString(test.ctx, test.state.preferences, "server.temporary_directory_url", "/tmp-files");
  SetNodeString(test.ctx, test.state.preferences, "server.temporary_directory_pathname", directory);

  ComputeServerURLs(test.ctx);
  EXPECT_EQ(web.temporaryDirectoryURL, "/");
  EXPECT_EQ(web.pictsDirectoryPathname, (test.installation.Path() + "WebServerRoot/picts/").c_str());
  EXPECT_TRUE(std::filesystem::is_directory(web.pictsDirectoryPathname.c_str()));

  processSwitches.cgiMode = true;
  ComputeServerURLs(test.ctx);
  processSwitches.cgiMode = false;
  EXPECT_EQ(web.pictsDirectoryURL, "/tmp-files/picts/");
  EXPECT_EQ(web.temporaryDirectoryPathname, (directory + "/").c_str());
}

TEST(FieldLabels, KeepWhatTheLanguageSays) {
  TestContext test;
  SetUpTestProfile(test.ctx, {{"log.fields.page", ""}, {"log.fields.size", ""}});
  SetScriptGlobal(test.ctx, "FIELD_NAME_size", "bytes");
  SetUpFieldLabelsIfNeeded(test.ctx);
  EXPECT_EQ(GetFieldDisplayName(test.ctx, "size"), "bytes");
  EXPECT_EQ(GetFieldDisplayName(test.ctx, "page"), "page");
  EXPECT_TRUE(NodeExists(test.ctx, "FIELD_DESCRIPTION_page"));
}

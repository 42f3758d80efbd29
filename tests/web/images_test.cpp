/*
 * Checks the image tags and file icons of pages against a scratch installation. Asking for the tag
 * of a dim_ picture also creates that picture from the plain one, which therefore has to be copied
 * in first.
 */
#include <gtest/gtest.h>

#include "base/errors.h"
#include "config/node_access.h"
#include "paths.h"
#include "support/test_context.h"
#include "support/test_profile.h"
#include "web/image_tags.h"

class ImagesTest : public testing::Test, protected TestContext {};

TEST_F(ImagesTest, PicturesHaveALighterCopy) {
  std::filesystem::create_directories(installation.Path() + "WebServerRoot/picts");
  std::filesystem::copy(KORVANE_SOURCE "/LogAnalysisInfo/WebServerRoot/picts/dir.gif",
                        installation.Path() + "WebServerRoot/picts/dir.gif");
  // A height of 0 leaves the attribute out. Only dir.gif exists so far, so the file read next was
  // made by this call.
  EXPECT_EQ(BuildImageTag(ctx, "dim_dir.gif", 16, 0), "<img border=\"0\" width=\"16\" src=\"/picts/dim_dir.gif\">");
  EXPECT_EQ(installation.Read("WebServerRoot/picts/dim_dir.gif").substr(0, 3), "GIF");
  EXPECT_THROW(BuildImageTag(ctx, "none.gif", 0, 0), Error);
}

TEST_F(ImagesTest, DirectoriesAmongPagesHaveTheirOwn) {
  SetUpTestProfile(ctx, {{"log.fields.page.type", "page"}, {"database.fields.hits.type", "int"}});
  // Ties the database field to the log field of type page. A trailing slash means a directory only
  // there: the value 5/ of field 0 keeps the file icon.
  SetNodeString(state.profile, "database.fields.page.log_field", "page");
  EXPECT_STREQ(GetFileIconName(ctx, 1, "/docs/"), "dir.gif");
  EXPECT_STREQ(GetFileIconName(ctx, 1, "/docs/index.html"), "file.gif");
  EXPECT_STREQ(GetFileIconName(ctx, 0, "5/"), "file.gif");
}

#include <gtest/gtest.h>

#include "paths.h"
#include "support/test_context.h"
#include "web/image_tags.h"

class ImagesTest : public testing::Test, protected TestContext {};

TEST_F(ImagesTest, PicturesHaveALighterCopy) {
  std::filesystem::create_directories(installation.Path() + "WebServerRoot/picts");
  std::filesystem::copy(KORVANE_SOURCE "/LogAnalysisInfo/WebServerRoot/picts/dir.gif",
                        installation.Path() + "WebServerRoot/picts/dir.gif");
  EXPECT_EQ(BuildImageTag(ctx, "dim_dir.gif", 16, 0), "<img border=\"0\" width=\"16\" src=\"/picts/dim_dir.gif\">");
  EXPECT_EQ(installation.Read("WebServerRoot/picts/dim_dir.gif").substr(0, 3), "GIF");
}

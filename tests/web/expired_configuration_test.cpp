#include <gmock/gmock.h>

#include "config/cfg_files.h"
#include "foundation/errors.h"
#include "support/installed_context.h"
#include "web/web_state.h"

using testing::HasSubstr;

TEST(ExpiredConfiguration, LeadsBackToTheProfile) {
  InstalledContext test;
  fstring page;
  test.ctx.State<WebState>().pageBuffer = &page;
  try {
    ReadConfigFile(test.ctx, test.state.volatileNode, test.installation + "TempConfigs/{=1+1=}\"");
    ADD_FAILURE() << "the run went on";
  } catch (const sstring& message) {
    EXPECT_EQ(message, noErrorExit);
  }
  EXPECT_THAT(page.c_str(), HasSubstr("<title>This view has expired</title>"));
  EXPECT_THAT(page.c_str(), HasSubstr("name=\"rfcf\" value=\"&#123;=1+1=}&quot;\""));
  EXPECT_THROW(ReadConfigFile(test.ctx, test.state.volatileNode, test.installation + "profiles/none"), sstring);
}

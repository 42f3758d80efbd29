/*
 * Reads configuration files that do not exist: one below TempConfigs yields a page for the browser
 * and a quiet exit, another an error that names the file.
 */
#include <gmock/gmock.h>

#include "config/cfg_files.h"
#include "foundation/errors.h"
#include "support/error_of.h"
#include "support/installed_context.h"
#include "web/web_state.h"

using testing::HasSubstr;

TEST(ExpiredConfiguration, LeadsBackToTheProfile) {
  InstalledContext test;
  std::string page;
  test.ctx.State<WebState>().pageBuffer = &page;
  const auto read = [&](const char* file) {
    return ErrorOf([&] { ReadConfigFile(test.ctx, test.state.volatileNode, test.installation + file); });
  };
  EXPECT_EQ(read("TempConfigs/{=1+1=}\""), noErrorExit);
  EXPECT_THAT(page.c_str(), HasSubstr("<title>This view has expired</title>"));
  // The brace and the quote are escaped, so the name is neither evaluated as an expression nor
  // able to close the attribute.
  EXPECT_THAT(page.c_str(), HasSubstr("name=\"rfcf\" value=\"&#123;=1+1=}&quot;\""));
  EXPECT_THAT(read("profiles/none"), HasSubstr("profiles/none"));
}

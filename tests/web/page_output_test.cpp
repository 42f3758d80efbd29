/*
 * Checks where output goes when two buffers are set: the request file's buffer receives it until a
 * page buffer exists, which then takes all further text.
 */
#include "web/page_output.h"

#include <gtest/gtest.h>

#include "support/test_context.h"
#include "web/web_state.h"

TEST(PageOutput, GoesToTheInnermostBuffer) {
  TestContext test;
  WebState& web = test.ctx.State<WebState>();
  std::string page, requestFile;
  web.requestFilePageBuffer = &requestFile;
  WriteOutput(test.ctx, "Date: ", "now", "\r\n");
  web.pageBuffer = &page;
  WriteOutput(test.ctx, "<p>");
  FinishHTTPOutput(test.ctx, true);  // pads nothing outside a web request
  EXPECT_STREQ(requestFile.c_str(), "Date: now\r\n");
  EXPECT_STREQ(page.c_str(), "<p>");

  web.cgiRequest = true;
  FinishHTTPOutput(test.ctx, true);
  // The 3 characters of the paragraph tag come first; the rest is padding, added only now that
  // cgiRequest is set.
  EXPECT_EQ(page.size(), 3 + 19980 + 1u);
}

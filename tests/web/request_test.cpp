/*
 * Parses raw headers, cookies and form data into the web state and looks at what is kept, dropped
 * or refused. Cookies are also mirrored as nodes below volatile.cookies. Malformed input is either
 * skipped, or thrown as an sstring where the request as a whole makes no sense.
 */
#include "web/request.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/test_context.h"
#include "web/web_state.h"

using testing::ElementsAre;
using testing::Pair;

class RequestTest : public testing::Test, protected TestContext {
 protected:
  WebState& web = ctx.State<WebState>();
};

TEST_F(RequestTest, ReadsTheHeadersItKnows) {
  // Header names match in any case, and extra spaces before a value are skipped. A value may
  // itself contain a colon, as the last header does. A process number that is not numeric becomes
  // 0.
  ParseHTTPRequestHeaders(ctx,
                          "GET /index?a=1 HTTP/1.1\r\nhost: a.example\r\nX: y\r\nBroken:z\r\n"
                          "Stats-Server-Port:  8123\r\nMaster-PID: x\r\nUser-Agent: A: b\r\n");
  EXPECT_EQ(web.requestMethod, "GET");
  EXPECT_EQ(web.requestPath, "/index?a=1");
  EXPECT_EQ(web.requestHost, "a.example");
  EXPECT_EQ(web.userAgent, "A: b");
  EXPECT_EQ(web.webServerPort, 8123);
  EXPECT_EQ(web.masterProcessId, 0);
  EXPECT_THROW(ParseHTTPRequestHeaders(ctx, "GET /index\n"), sstring);
}

// Names of cookies come from outside: none may reach another node than its own.
TEST_F(RequestTest, CookiesStayBelowTheirNode) {
  // Only the first equals sign separates name and value, and a part without one is dropped. The
  // dots stay part of the name, so there are four direct subnodes and no deeper ones.
  ParseRequestCookies(ctx, "a=1; b=x=y; none; ..language=german; c.d=2");
  EXPECT_THAT(web.requestCookies,
              ElementsAre(Pair("..language", "german"), Pair("a", "1"), Pair("b", "x=y"), Pair("c.d", "2")));
  EXPECT_EQ(state.volatileNode->GetSubnodeByPath(ctx, "cookies")->GetSubnodeCount(ctx), 4u);
  EXPECT_STREQ(state.volatileNode->GetSubnodeByPath(ctx, "cookies.b")->GetStringValue(ctx), "x=y");
}

TEST_F(RequestTest, DecodesFormValues) {
  // Fields are split first and only values are decoded, so the name a%20b stays as it is. An
  // invalid escape such as %zz is kept literally, and a field with an empty name is dropped.
  ReadPostData(ctx, "x=1+2%2B3&y=&=5&a%20b=1&x2=%zz");
  EXPECT_THAT(web.requestParameters,
              ElementsAre(Pair("a%20b", "1"), Pair("x", "1 2+3"), Pair("x2", "%zz"), Pair("y", "")));
  EXPECT_EQ(GetCGIParameter(ctx, "x"), "1 2+3");
  EXPECT_EQ(GetCGIParameter(ctx, "none"), "");
  EXPECT_THROW(ReadPostData(ctx, "flag&x=1"), sstring);
  EXPECT_THROW(ReadPostData(ctx, ""), sstring);
}

/*
 * Text goes to the first buffer that the web state has, or to standard output when it has none;
 * the padding takes the same way, but only for a CGI request.
 */
#include "web/page_output.h"

#include <cstdio>
#include <string>

#include "web/web_state.h"

void WriteOutput(RunContext& ctx, std::string_view text) {
  if (text.empty()) return;
  WebState& web = ctx.State<WebState>();
  if (web.pageBuffer) {
    web.pageBuffer->append(text);
  } else if (web.requestFilePageBuffer) {
    web.requestFilePageBuffer->append(text);
  } else {
    fwrite(text.data(), 1, text.size(), stdout);
  }
}

void FinishHTTPOutput(RunContext& ctx, bool pad) {
  fflush(stdout);
  if (pad) WriteResponsePadding(ctx);
}

void WriteResponsePadding(RunContext& ctx) {
  if (!ctx.State<WebState>().cgiRequest) return;
  // 19,980 blanks, and a line end after them.
  WriteOutput(ctx, std::string(20 * 999, ' '));
  WriteOutput(ctx, "\n");
}

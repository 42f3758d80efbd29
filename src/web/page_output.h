#pragma once

#include <string_view>

class RunContext;

// Page text goes to the page buffer while a page is being collected, else to the buffer of a request that came
// in a file, else to standard output, which is the answer of a CGI program. Failures to write are not reported:
// the reader has gone.
void WriteOutput(RunContext& ctx, std::string_view text);
template <class... Rest>
void WriteOutput(RunContext& ctx, std::string_view text, Rest... rest) {
  WriteOutput(ctx, text);
  WriteOutput(ctx, rest...);
}

// Ends the output of a response. Old browsers show a page only once enough of it has arrived: padding adds blanks.
void FinishHTTPOutput(RunContext& ctx, bool pad);
void WriteResponsePadding(RunContext& ctx);

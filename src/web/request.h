#pragma once

#include <string>
#include <string_view>

#include "foundation/sstring.h"

class RunContext;

// Reads the text of a web request into the WebState of the context.

// Reads the request line and the header lines. Unknown headers are ignored.
// Raises when the request line is not complete.
void ParseHTTPRequestHeaders(RunContext& ctx, std::string_view text);
// Adds the cookies of a Cookie header; scripts read them below volatile.cookies.
void ParseRequestCookies(RunContext& ctx, std::string_view header);
// Adds the fields of a posted form. Raises when a field has no "=".
void ReadPostData(RunContext& ctx, std::string_view form);

// The value of a posted field; "" when there is none.
sstring GetCGIParameter(RunContext& ctx, std::string_view name);

// "a+b%20c" as "a b c".
std::string DecodeFormValue(std::string_view text);

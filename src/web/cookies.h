#pragma once

#include "foundation/sstring.h"

class RunContext;

// The domain for which cookies of this server are set: the option "server.cookie_domain", else the host of the request.
// "" for addresses and for names without a dot, such as localhost: browsers take no domain for them, and the cookie
// belongs to the host alone.
sstring GetCookieDomain(RunContext& ctx);

// Adds a cookie to the headers of the response. `expires` is a date such as "Thu, 01-Jan-1970 00:00:00 GMT", which
// deletes it; null keeps it until the browser closes.
void BuildSetCookieHeader(RunContext& ctx, const char* name, const char* value, const char* path, const char* expires);

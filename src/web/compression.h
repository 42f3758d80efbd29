#pragma once

#include <string>
#include <string_view>

#include "web/http_message.h"

// The text as a gzip file.
std::string Gzip(std::string_view text);
// Whether the browser takes answers in that form.
bool AcceptsGzip(const HttpRequest& request);

// Says in the header lines that the body is a gzip file.
extern const char* const gzipHeaders;

// Makes a page or table as short as the browser can read it. What stands in the address of the page shows in its length then,
// and what else is on it with that: a secret on the page must be another text each time.
void CompressPage(const HttpRequest& request, HttpAnswer& answer);

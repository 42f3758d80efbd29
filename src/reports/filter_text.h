#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Filters may be given in a short form, as a comma-separated list in which each piece stands for a condition:
//
//   singlefilter:page:/docs/       multifilter:page:/a/;/b/      daterange:01/Jan/2024-31/Jan/2024
//   matches:page:*.gif             regexp:page:^/a               recentdays:7    yesterday    lastmonth
//
// Turns it into the expression that it stands for; any other text stays as it is. In values "_-COMMA-_" and "_-SEMI-_"
// stand for the two dividers.
std::string ParseFilterExpression(std::string_view text, int64_t now);

// As an expression has it.
std::string QuoteInFilter(std::string_view value);

#pragma once

#include <string>
#include <string_view>

class RunContext;

// The country or kind of organisation behind the last label of a host name ("Germany", "Commercial"),
// with the label in parentheses when asked for ("Germany (de)"). A numeric address gives the common text for
// those when asked for. Empty when nothing is known.
std::string CountryNameForCode(RunContext& ctx, std::string_view host, bool withCode, bool labelNumericAddresses);

// Where the host of a referring URL belongs, or a text that says why there is none. Empty when nothing is known.
std::string DescribeURLItem(RunContext& ctx, std::string_view item);

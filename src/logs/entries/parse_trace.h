#pragma once

#include <initializer_list>
#include <string_view>

#include "base/debug_output.h"

class RunContext;

// Debug lines about log lines. They show a text of the language module, in which the parameters stand for param1, ...
void TraceMessage(RunContext& ctx, Debug category, const char* message,
                  std::initializer_list<std::string_view> parameters = {});
// The same for a log field and its value, in the category of parsing.
void TraceField(RunContext& ctx, const char* message, std::string_view field, std::string_view value);

#pragma once

#include <string_view>

class RunContext;

// Lines that tell about the log and are no entries: names of the columns, the date of the lines that follow,
// comments. Returns true when the line is one of them, after doing what it says.
bool HandleHeaderLine(RunContext& ctx, std::string_view line);

// The date in force for the lines that have none of their own.
void SetGlobalDate(RunContext& ctx, std::string_view date);

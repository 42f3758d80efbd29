#pragma once

#include <cstdint>
#include <string>
#include <string_view>

class RunContext;

// Numbers and values as reports show them: with the dividers of the profile or of the language.

std::string FormatIntegerWithDividers(RunContext& ctx, int64_t value);  // "1,234,567"
std::string FormatByteCount(RunContext& ctx, int64_t value);            // "1.50 M"
// In the words of the language: "2 days, 03:04:05", or "2d 3h 4m 5s" where there is little room.
std::string FormatDuration(RunContext& ctx, double seconds, bool compact);

// A value in the form that a field's option "display_format_type" names, such as "integer", "float", "bandwidth",
// "duration_hhmmss", "date_time" or "day_of_week". Without a type it stays as it is; an unknown type raises an error.
std::string FormatByDisplayType(RunContext& ctx, std::string_view value, std::string_view displayType);

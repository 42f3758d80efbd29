#pragma once

#include <string_view>

#include "foundation/dates.h"

class RunContext;

// Logs write dates and times in many layouts. The options log.format.date_format and log.format.time_format name
// the layout; these functions turn texts of that layout into the program's own form. They are called for every line:
// no allocation, no lock, no context.

// The numbers of the layouts: those of the names in the two tables of log_dates.cpp. The names raise an error when
// there is no such layout.
int ParseDateFormatName(RunContext& ctx, std::string_view name);
int ParseTimeFormatName(RunContext& ctx, std::string_view name);
// "" when no layout has this number.
const char* GetDateFormatName(int format);
const char* GetTimeFormatName(int format);

inline constexpr int autoDateFormat = 39;
inline constexpr int autoTimeFormat = 18;

// What a date or time becomes when its text does not fit the layout.
inline constexpr const char* corruptDateTime = "{corrupt}";

// "05/Mar/2024", or "{corrupt}". `yearWhenMissing` is for the layouts without a year.
ShortText<11> ParseLogDate(std::string_view text, int format, int yearWhenMissing);
// "14:03:09", or "{corrupt}".
ShortText<9> ParseLogTime(std::string_view text, int format);

template <int length>
bool IsCorrupt(const ShortText<length>& dateOrTime) {
  return dateOrTime.text[0] == '{';
}

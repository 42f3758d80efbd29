#pragma once

#include <ctime>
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

inline constexpr int autoDateFormat = 39;
inline constexpr int autoTimeFormat = 18;

// What a date or time becomes when its text does not fit the layout.
inline constexpr const char* corruptDateTime = "{corrupt}";

// The year of dates that do not tell theirs, as syslog writes them: the latest one that has this date, and has it not
// after a certain day.
struct MissingYear {
  int year = -1;  // there is none: such dates are corrupt
  int lastMonth = 12;
  int lastDay = 31;
  int Of(int month, int day) const;
};
// From the option "log.processing.default_log_date_year": a year, or "thisyear". The latter means that no date lies
// after today, here or in UTC, whose day may have begun already.
MissingYear ReadMissingYear(std::string_view option, time_t now = time(nullptr));

// "05/Mar/2024", or "{corrupt}".
ShortText<11> ParseLogDate(std::string_view text, int format, MissingYear missingYear = {});
// "14:03:09", or "{corrupt}".
ShortText<9> ParseLogTime(std::string_view text, int format);

template <int length>
bool IsCorrupt(const ShortText<length>& dateOrTime) {
  return dateOrTime.text[0] == '{';
}

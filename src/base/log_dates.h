#pragma once

#include <ctime>
#include <string_view>

#include "base/dates.h"

// Logs write dates and times in many layouts. The options log.format.date_format and log.format.time_format name
// the layout; these functions turn texts of that layout into the program's own form. They are called for every line:
// no allocation, no lock, no context.

// The layout of this name; raises an error when there is none. "auto" reads nearly everything.
struct DateLayout;
struct TimeLayout;
const DateLayout* ParseDateFormatName(std::string_view name);
const TimeLayout* ParseTimeFormatName(std::string_view name);

// What a date or time becomes when its text does not fit the layout.
inline constexpr const char* corruptDateTime = "{corrupt}";

// The year of dates that do not tell theirs, as syslog writes them: the latest one that has this date, and has it not
// after a certain day.
struct MissingYear {
  int year = -1;  // there is none: such dates are corrupt
  int lastMonth = 12;
  int lastDay = 31;
  int Of(int month, int day) const;
  bool operator==(const MissingYear&) const = default;
};
// From the option "log.processing.default_log_date_year": a year, or "thisyear". The latter means that no date lies
// after today, here or in UTC, whose day may have begun already.
MissingYear ReadMissingYear(std::string_view option, time_t now = time(nullptr));

// "05/Mar/2024", or "{corrupt}".
ShortText<11> ParseLogDate(std::string_view text, const DateLayout* layout, MissingYear missingYear = {});
// "14:03:09", or "{corrupt}".
ShortText<9> ParseLogTime(std::string_view text, const TimeLayout* layout);

// Whether the text has the form "05/Mar/2024 14:03:09", with nothing blanked.
bool IsNormalizedDateTime(std::string_view text);

// Whether a text that may hold a date and a time has no more than the date: "12/31/23", "14-Mar-24". Layouts that read
// any time would take its numbers for one.
bool HoldsOnlyDate(std::string_view text);

template <int length>
bool IsCorrupt(const ShortText<length>& dateOrTime) {
  return dateOrTime.text[0] == '{';
}

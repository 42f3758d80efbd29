/*
 * Converts between seconds since 1970, calendar parts and the fixed text of 20 characters, in
 * which each part has its own position. Parsing reads the parts from those positions and takes a
 * blanked day or month for 1; GetDateBucketSeconds uses the same blanks to tell how long the
 * period is. Formatting of dates goes through DateTimeParts and FormatParts, and replaces times
 * outside the supported range by the beginning of 1970.
 */
#include "base/dates.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <climits>
#include <cstdio>
#include <cstring>
#include <ctime>

namespace {

using std::chrono::day;
using std::chrono::month;
using std::chrono::sys_days;
using std::chrono::year;

constexpr char months[12][4] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

constexpr int secondsPerDay = 86'400;
// Begins that day instead of ending it, so that a local time some hours ahead of UTC stays in year
// 9999.
constexpr int64_t lastSecond = 253'402'214'400;  // the last day of year 9999, whose texts still have 20 characters

// The number that stands at a place of the text; 0 for a blanked one.
int NumberAt(std::string_view text, size_t start, size_t length) {
  // from_chars leaves the number as it is when it meets no digit, so "__" gives this 0.
  int number = 0;
  std::from_chars(text.data() + start, text.data() + start + length, number);
  return number;
}

bool IsLeapYear(int y) {
  return year(y).is_leap();
}

ShortText<20> FormatParts(const DateTimeParts& parts) {
  ShortText<20> result;
  // The 21st byte is the end of the string.
  memcpy(result.text, "  /   /       :  :  ", 21);
  PutTwoDigits(result.text, parts.day);
  memcpy(result.text + 3, months[parts.month - 1], 3);
  PutTwoDigits(result.text + 7, parts.year / 100);
  PutTwoDigits(result.text + 9, parts.year % 100);
  PutTwoDigits(result.text + 12, parts.hour);
  PutTwoDigits(result.text + 15, parts.minute);
  PutTwoDigits(result.text + 18, parts.second);
  return result;
}

}  // namespace

const char* GetMonthAbbreviation(int month) {
  return months[month - 1];
}

int ParseMonth(std::string_view text) {
  static constexpr auto pack = [](char a, char b, char c) { return a << 16 | b << 8 | c; };
  static constexpr auto packedMonths = [] {
    std::array<int, 12> packed{};
    for (int i = 0; i < 12; i++) packed[i] = pack(months[i][0], months[i][1], months[i][2]);
    return packed;
  }();
  if (text.size() < 3) return 0;
  // One bit tells capital letters from small ones.
  int letters = pack(text[0] & ~0x20, text[1] | 0x20, text[2] | 0x20);
  for (int i = 0; i < 12; i++)
    if (packedMonths[i] == letters) return i + 1;
  return 0;
}

int GetDaysInMonth(int month, int year) {
  if (month == 2) return IsLeapYear(year) ? 29 : 28;
  return month == 4 || month == 6 || month == 9 || month == 11 ? 30 : 31;
}

int DayOfWeek(int day, int month, int year) {
  // The remainder is negative before 1970, hence the 7: day -1 gives (-1 + 7 + 4) % 7 = 3, a
  // Wednesday.
  return static_cast<int>((DateToDays(year, month, day) % 7 + 7 + 4) % 7);  // 1970 began on a Thursday
}

int64_t DateToDays(int y, int m, int d) {
  // The day is added as a number and may exceed the month: 30 February 2024 becomes 1 March.
  return sys_days(year(y) / month(m) / day(1)).time_since_epoch().count() + d - 1;
}

DateTimeParts SecondsToParts(int64_t seconds) {
  int64_t days = seconds / secondsPerDay;
  int rest = static_cast<int>(seconds % secondsPerDay);
  // Division rounds towards zero: -1 second gives day 0 and rest -1, which become day -1 and
  // 86399, or 23:59:59.
  if (rest < 0) {
    rest += secondsPerDay;
    days--;
  }
  std::chrono::year_month_day date{sys_days(std::chrono::days(days))};
  return {static_cast<int>(date.year()),
          static_cast<int>(static_cast<unsigned>(date.month())),
          static_cast<int>(static_cast<unsigned>(date.day())),
          rest / 3600,
          rest / 60 % 60,
          rest % 60};
}

DateTimeParts ParseDateTimeString(std::string_view text) {
  if (text.empty()) return {1970, 1, 1, 0, 0, 0};
  if (text.size() < 20) return {};
  DateTimeParts parts;
  parts.day = std::max(NumberAt(text, 0, 2), 1);
  parts.month = std::max(ParseMonth(text.substr(3)), 1);
  parts.year = NumberAt(text, 7, 4);
  parts.hour = NumberAt(text, 12, 2);
  parts.minute = NumberAt(text, 15, 2);
  parts.second = NumberAt(text, 18, 2);
  return parts;
}

int64_t ParseDateTimeToEpoch(std::string_view text) {
  DateTimeParts parts = ParseDateTimeString(text);
  // Texts of 1 to 19 characters come back with year 0 and end here.
  if (parts.year < 1970) return 0;
  return DateToDays(parts.year, parts.month, parts.day) * secondsPerDay + parts.hour * 3600 + parts.minute * 60 +
         parts.second;
}

int64_t GetDateBucketSeconds(std::string_view text) {
  if (text.size() < 11) return 365 * secondsPerDay;
  int year = NumberAt(text, 7, 4);
  // The coarsest blank decides, so the month is looked at before the day: "__/___/2024" is 366
  // days.
  if (text[3] == '_') return (IsLeapYear(year) ? 366 : 365) * secondsPerDay;
  if (text[0] == '_') return GetDaysInMonth(ParseMonth(text.substr(3)), year) * secondsPerDay;
  // A text that ends early counts as blanked from there: "05/Mar/2024" is a whole day.
  auto isBlank = [&](size_t position) { return position >= text.size() || text[position] == '_'; };
  if (isBlank(12)) return secondsPerDay;
  if (isBlank(15)) return 3600;
  return isBlank(18) ? 60 : 1;
}

ShortText<20> FormatLogDateTime(int64_t seconds) {
  bool isTime = seconds >= 0 && seconds <= lastSecond && seconds != INT32_MAX;
  return FormatParts(SecondsToParts(isTime ? seconds : 0));
}

ShortText<20> FormatLocalDateTime(int64_t seconds) {
  tm parts;
  // The lower bound lies some 803 years before 1970, so the year keeps four digits.
  if (seconds < -lastSecond / 10 || seconds > lastSecond || !localtime_r(&seconds, &parts)) return FormatLogDateTime(0);
  return FormatParts(
      {parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday, parts.tm_hour, parts.tm_min, parts.tm_sec});
}

ShortText<26> FormatSecondsAsClock(int64_t seconds) {
  ShortText<26> result;
  snprintf(result.text, sizeof result.text, "%02ld:%02d:%02d", seconds / 3600, static_cast<int>(seconds / 60 % 60),
           static_cast<int>(seconds % 60));
  return result;
}

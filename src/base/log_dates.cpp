#include "base/log_dates.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>
#include <tuple>

#include "base/errors.h"
#include "base/sstring.h"

namespace {

// --- What dates and times have in common

// The characters of a text past its end are NUL, so that a text that is too short reads as one that does not fit.
struct LogText {
  std::string_view text;
  char operator[](size_t i) const { return i < text.size() ? text[i] : '\0'; }
  size_t size() const { return text.size(); }

  // The number of exactly `length` digits at `start`, of which the first may be a blank; -1 when there is none.
  int Number(size_t start, size_t length) const {
    int number = 0;
    for (size_t i = start; i < start + length; i++) {
      char c = (*this)[i];
      if (c == ' ' && i == start && length > 1) continue;
      if (!IsDigit(c)) return -1;
      number = number * 10 + (c - '0');
    }
    return number;
  }
  int Month(size_t start) const { return start < size() ? ParseMonth(text.substr(start)) : 0; }
  size_t CountDigits(size_t start) const {
    size_t end = start;
    while (IsDigit((*this)[end])) end++;
    return end - start;
  }
  // The next run of digits at or after `start`.
  size_t FindDigit(size_t start) const {
    while (start < size() && !IsDigit(text[start])) start++;
    return start;
  }
};

// 10/Oct/2000:13:55:36 -0700, also in brackets and with a day of one digit.
struct CommonLogDate {
  explicit CommonLogDate(std::string_view raw) : text{raw.starts_with('[') ? raw.substr(1) : raw} {
    dayDigits = text[0] == ' ' ? 2 : text.CountDigits(0);
  }
  size_t TimeStart() const { return dayDigits + 10; }

  LogText text;
  size_t dayDigits;
};

// Seconds since 1970, as a text of up to ten characters or with a fraction, else milliseconds. -1 when that gives no
// plausible time.
int64_t ReadEpoch(std::string_view text) {
  int64_t number = 0;
  size_t digits = LogText{text}.CountDigits(0);
  if (digits > 15) return -1;
  for (char c : text.substr(0, digits)) number = number * 10 + (c - '0');
  if (text.size() > 10 && text.find('.') == text.npos) number /= 1000;
  constexpr int64_t earliest = 22'896'000;
  return number < earliest ? -1 : number;
}

// The first character of a TAI64N label marks the era, the next 15 count seconds, the rest are nanoseconds.
int64_t ReadTai64(std::string_view text) {
  return strtoll(std::string(text.substr(1, 15)).c_str(), nullptr, 16);
}

// --- Dates

struct Date {
  int year = -1;
  int month = -1;
  int day = -1;
  bool IsValid() const {
    return year >= 0 && year <= 9999 && month >= 1 && month <= 12 && day >= 1 &&
           (day <= 28 || day <= GetDaysInMonth(month, year));
  }
};
constexpr Date noDate;
constexpr int missingYear = 10'000;  // the layout has none

int CenturyOf(int twoDigitYear) {
  return twoDigitYear < 0 ? -1 : twoDigitYear + (twoDigitYear < 80 ? 2000 : 1900);
}

// A year of four digits when there are so many, else of two.
int YearAt(LogText text, size_t start) {
  return text.CountDigits(start) >= 4 ? text.Number(start, 4) : CenturyOf(text.Number(start, 2));
}

// Day and month of one or two digits each and a year of one, two or four, with one character between them.
Date ReadShortFields(LogText text, bool dayFirst) {
  size_t firstDigits = text.CountDigits(0);
  size_t second = firstDigits + 1;
  size_t secondDigits = text.CountDigits(second);
  size_t year = second + secondDigits + 1;
  size_t yearDigits = text.CountDigits(year);
  if (firstDigits < 1 || firstDigits > 2 || secondDigits < 1 || secondDigits > 2 || yearDigits < 1) return noDate;
  int first = text.Number(0, firstDigits);
  int other = text.Number(second, secondDigits);
  int fullYear = yearDigits == 1 ? 2000 + text.Number(year, 1) : YearAt(text, year);
  return dayFirst ? Date{fullYear, other, first} : Date{fullYear, first, other};
}

// A year of any length comes first.
Date ReadAnyYearFirst(LogText text) {
  size_t yearDigits = text.CountDigits(0);
  size_t month = yearDigits + 1;
  size_t monthDigits = text.CountDigits(month);
  size_t day = month + monthDigits + 1;
  size_t dayDigits = text.CountDigits(day);
  if (yearDigits < 1 || yearDigits > 4 || monthDigits < 1 || monthDigits > 2 || dayDigits < 1 || dayDigits > 2)
    return noDate;
  int year = text.Number(0, yearDigits);
  if (year < 100) year += year < 70 ? 2000 : 1900;
  return {year, text.Number(month, monthDigits), text.Number(day, dayDigits)};
}

// A month by name, then the day and the year with anything between them.
Date ReadMonthNameFirst(LogText text) {
  size_t day = text.FindDigit(3);
  size_t dayDigits = std::min<size_t>(text.CountDigits(day), 2);
  size_t year = text.FindDigit(day + dayDigits);
  return {YearAt(text, year), text.Month(0), text.Number(day, dayDigits)};
}

// Oct 10 13:55:36 2000
Date ReadDateAroundTime(LogText text) {
  size_t day = text.FindDigit(3);
  size_t dayDigits = text.CountDigits(day);
  size_t time = text.text.find_first_not_of(' ', day + dayDigits);
  size_t year = text.text.find_first_not_of(' ', std::min(text.text.find(' ', time), text.size()));
  if (dayDigits > 2 || year == text.text.npos) return noDate;
  return {text.Number(year, 4), text.Month(0), text.Number(day, dayDigits)};
}

Date DateOf(int64_t seconds) {
  if (seconds < 0) return noDate;
  DateTimeParts parts = SecondsToParts(seconds);
  return {parts.year, parts.month, parts.day};
}

// Any order of day, month and year, as long as a month of two digits comes before the day, or dots stand between them:
// "31.12.1999", or nothing: "19991231", or "991231" in front of a time. The year may be missing.
Date ReadAnyDate(LogText text) {
  constexpr int unknown = -1;
  constexpr size_t shortDate = 6, latestColon = 9;
  if (text.CountDigits(0) == shortDate && text[shortDate] == ' ' && text.text.find(':') <= latestColon)
    return {CenturyOf(text.Number(0, 2)), text.Number(2, 2), text.Number(4, 2)};

  Date date;
  for (size_t i = 0; i < text.size() && (date.year == unknown || date.month == unknown || date.day == unknown);) {
    if (size_t digits = text.CountDigits(i)) {
      int number = text.Number(i, std::min<size_t>(digits, 9));
      i += digits;
      const bool isPacked = digits == 8 && date.month == unknown && date.year == unknown;
      if (isPacked) {  // 20001015
        date = {number / 10'000, number / 100 % 100, number % 100};
        break;
      }
      const bool isYearLeft = date.day != unknown && date.month != unknown;
      const bool isHour = digits <= 2 && text[i] == ':' && IsDigit(text[i + 1]);
      if (isYearLeft && isHour) {
        i = text.text.find(' ', i);  // the year stands behind the time
      } else if (isYearLeft || number >= 32) {
        date.year = number < 30 ? 2000 + number : number < 100 ? 1900 + number : number;
      } else {
        const bool isDottedDay = text[i] == '.' && date.year == unknown && date.day == unknown;
        (date.month != unknown || isDottedDay ? date.day : date.month) = number;
      }
    } else if (std::isalpha(static_cast<unsigned char>(text[i]))) {
      if (int month = text.Month(i)) {
        if (date.month != unknown) date.day = date.month;
        date.month = month;
      }
      while (std::isalpha(static_cast<unsigned char>(text[i]))) i++;
    } else {
      i++;
    }
  }
  if (date.year == unknown && date.month != unknown && date.day != unknown) date.year = missingYear;
  return date.year == missingYear || (date.year >= 1971 && date.year <= 2099) ? date : noDate;
}

// --- The layouts
// Each reads the texts of the lengths that it can have. Where logs are known to mix layouts, all other texts go to a
// related one, on purpose: the option then names what most of the lines have.

Date ReadCommonLog(LogText text) {
  const CommonLogDate date(text.text);
  const size_t dayDigits = date.dayDigits;
  return {date.text.Number(dayDigits + 5, 4), date.text.Month(dayDigits + 1),
          date.text.Number(0, std::min<size_t>(dayDigits, 3))};
}

// m/d/y, and the same with the time behind it
Date ReadMonthFirst(LogText text) {
  return ReadShortFields(text, false);
}
Date ReadMonthFirstWithTime(LogText text) {
  return text.size() < 15 ? ReadMonthFirst(text) : noDate;
}
// Logs change their layout: a text that begins with more than two digits begins with the year.
Date ReadDayFirst(LogText text) {
  return text.CountDigits(0) > 2 ? ReadAnyDate(text) : ReadShortFields(text, true);
}

// 2000/1/5 and 2000-01-05
Date ReadYearFirst(LogText text) {
  const size_t monthDigits = text.CountDigits(5);
  const size_t day = 5 + monthDigits + 1;
  if (text.size() < 8 || text.size() > 10 || monthDigits < 1 || monthDigits > 2 || IsDigit(text[4])) return noDate;
  return {text.Number(0, 4), text.Number(5, monthDigits), text.Number(day, text.size() - day)};
}

// 10/05/2000:13:55:36, also with a year of two digits
Date ReadMonthFirstWithSeconds(LogText text) {
  if (text.size() < 17) return noDate;
  return {YearAt(text, 6), text.Number(0, 2), text.Number(3, 2)};
}

// 001015-135536
Date ReadPackedDateAndTime(LogText text) {
  if (text.size() != 13) return ReadMonthFirstWithSeconds(text);
  return {CenturyOf(text.Number(0, 2)), text.Number(2, 2), text.Number(4, 2)};
}

// 05Oct00
Date ReadShortPackedMonthName(LogText text) {
  if (text.size() != 7) return ReadPackedDateAndTime(text);
  return {CenturyOf(text.Number(5, 2)), text.Month(2), text.Number(0, 2)};
}

// 5Oct2000
Date ReadPackedMonthName(LogText text) {
  const size_t length = text.size();
  if (length != 8 && length != 9) return ReadShortPackedMonthName(text);
  return {text.Number(length - 4, 4), text.Month(length - 7), text.Number(0, length - 7)};
}

// 991015
Date ReadShortPackedDate(LogText text) {
  if (text.size() != 6) return ReadMonthFirst(text);
  return {CenturyOf(text.Number(0, 2)), text.Number(2, 2), text.Number(4, 2)};
}

// 15/Oct/2000
Date ReadDayMonthNameYear(LogText text) {
  const size_t length = text.size();
  if (length != 10 && length != 11) return ReadShortPackedDate(text);
  return {text.Number(length - 4, 4), text.Month(length - 8), text.Number(0, length - 9)};
}

// 20001015
Date ReadPackedDate(LogText text) {
  if (text.size() != 8) return ReadMonthFirst(text);
  return {text.Number(0, 4), text.Number(4, 2), text.Number(6, 2)};
}

// 12/31/1999 and 12/31/99
Date ReadTwoDigitMonthFirst(LogText text) {
  if (text.size() != 8 && text.size() != 10) return noDate;
  return {YearAt(text, 6), text.Number(0, 2), text.Number(3, 2)};
}

// 31/12/80
Date ReadShortTwoDigitDayFirst(LogText text) {
  if (text.CountDigits(0) > 2) return ReadAnyDate(text);
  if (text.size() != 8) return ReadTwoDigitMonthFirst(text);
  return {CenturyOf(text.Number(6, 2)), text.Number(3, 2), text.Number(0, 2)};
}

// 1015
Date ReadPackedMonthAndDay(LogText text) {
  if (text.size() != 4) return ReadPackedDate(text);
  return {missingYear, text.Number(0, 2), text.Number(2, 2)};
}

// "Oct 15" and "Oct/5"
Date ReadMonthNameAndDay(LogText text) {
  if (text.size() != 5 && text.size() != 6) return ReadMonthFirstWithTime(text);
  return {missingYear, text.Month(0), text.Number(4, text.size() - 4)};
}

// "15 Oct"
Date ReadDayAndMonthName(LogText text) {
  if (text.size() != 6) return ReadYearFirst(text);
  return {missingYear, text.Month(3), text.Number(0, 2)};
}

// "Oct 15, 2000"
Date ReadMonthNameDayYear(LogText text) {
  return text.size() == 11 || text.size() == 12 ? ReadMonthNameFirst(text) : ReadDayAndMonthName(text);
}

// 2000/Oct/15
Date ReadYearMonthName(LogText text) {
  if (text.size() != 11) return ReadMonthNameDayYear(text);
  return {text.Number(0, 4), text.Month(5), text.Number(9, 2)};
}

}  // namespace

struct DateLayout {
  std::string_view name;
  Date (*read)(LogText text);
};

// All names that the option may have, several for some layouts.
static constexpr DateLayout dateLayouts[] = {
    {"auto", ReadAnyDate},
    {"dd/mmm/yyyy:hh:mm:ss", ReadCommonLog},
    {"dd/mmm/yyyy hh:mm:ss", ReadCommonLog},
    {"www mmm dd hh:mm:ss GMT-hh:mm yyyy",
     [](LogText text) {
       if (text.size() != 34) return ReadCommonLog(text);
       return Date{text.Number(30, 4), text.Month(4), text.Number(8, 2)};
     }},
    {"mmm dd hh:mm:ss yyyy", ReadDateAroundTime},
    {"yyyy/mm/dd hh:mm:ss",
     [](LogText text) {
       if (text.size() < 19) return noDate;
       return Date{text.Number(0, 4), text.Number(5, 2), text.Number(8, 2)};
     }},
    {"mm/dd/yyyy:hh:mm:ss", ReadMonthFirstWithSeconds},
    {"yyyymmddhhmmss",  // the seconds may be missing
     [](LogText text) {
       if (text.size() != 14 && text.size() != 12) return ReadAnyDate(text);
       return Date{text.Number(0, 4), text.Number(4, 2), text.Number(6, 2)};
     }},
    {"yymmdd-hhmmss", ReadPackedDateAndTime},
    {"m/d/yy h:mm", ReadMonthFirstWithTime},

    {"mm/dd/yy",
     [](LogText text) {
       if (text.size() != 8) return ReadDayFirst(text);
       return Date{CenturyOf(text.Number(6, 2)), text.Number(0, 2), text.Number(3, 2)};
     }},
    {"mm/dd/yyyy", ReadTwoDigitMonthFirst},
    {"dd/mm/yy", ReadShortTwoDigitDayFirst},
    {"dd/mm/yyyy",
     [](LogText text) {
       if (text.size() != 10 || text.CountDigits(0) > 2) return ReadShortTwoDigitDayFirst(text);
       return Date{text.Number(6, 4), text.Number(3, 2), text.Number(0, 2)};
     }},
    {"m/d/yy", ReadMonthFirst},
    {"m/d/y", ReadMonthFirst},
    {"m/d/yyyy", ReadMonthFirst},
    {"d/m/yyyy", ReadDayFirst},
    {"d/m/yy", ReadDayFirst},
    {"d/m/y", ReadDayFirst},
    {"y/m/d", ReadAnyYearFirst},
    {"yyyy/m/d", ReadYearFirst},
    {"yyyy/mm/dd", ReadYearFirst},
    {"yyyy-mm-dd", ReadYearFirst},

    {"ddmmmyy", ReadShortPackedMonthName},
    {"dmmmyyyy", ReadPackedMonthName},
    {"ddmmmyyyy", ReadPackedMonthName},
    {"d/mmm/yyyy", ReadDayMonthNameYear},
    {"dd/mmm/yyyy", ReadDayMonthNameYear},
    {"mmm/dd/yyyy",
     [](LogText text) {
       return text.size() == 11 || text.size() == 12 ? ReadMonthNameFirst(text) : ReadPackedMonthName(text);
     }},
    {"mmm/dd/yy",
     [](LogText text) {
       if (text.size() != 9) return ReadMonthNameAndDay(text);
       return Date{CenturyOf(text.Number(7, 2)), text.Month(0), text.Number(4, 2)};
     }},
    {"mmm dd yyyy", ReadMonthNameDayYear},
    {"yyyy/mmm/dd", ReadYearMonthName},
    {"mmmmm/dd/yyyy", ReadMonthNameFirst},

    {"yyyymmdd", ReadPackedDate},
    {"yymmdd", ReadShortPackedDate},
    {"mmddyyyy",
     [](LogText text) {
       if (text.size() != 8) return ReadYearFirst(text);
       return Date{text.Number(4, 4), text.Number(0, 2), text.Number(2, 2)};
     }},

    // Without a year
    {"mmdd", ReadPackedMonthAndDay},
    {"mm/dd",
     [](LogText text) {
       if (text.size() != 5) return ReadPackedMonthAndDay(text);
       return Date{missingYear, text.Number(0, 2), text.Number(3, 2)};
     }},
    {"mmm/dd", ReadMonthNameAndDay},
    {"mmm dd", ReadMonthNameAndDay},
    {"dd mmm", ReadDayAndMonthName},

    {"seconds_since_jan1_1970", [](LogText text) { return DateOf(ReadEpoch(text.text)); }},
    {"TAI64N", [](LogText text) { return text.size() == 24 ? DateOf(ReadTai64(text.text)) : ReadYearMonthName(text); }},
};

const DateLayout* ParseDateFormatName(std::string_view name) {
  for (const DateLayout& layout : dateLayouts) {
    if (layout.name == name) return &layout;
  }
  throw Error("$lang_messages.ERROR_LOG_DATE_FORMAT", {name});
}

int MissingYear::Of(int month, int day) const {
  int latest = month > lastMonth || (month == lastMonth && day > lastDay) ? year - 1 : year;
  if (month != 2 || day != 29) return latest;
  while (latest > 0 && GetDaysInMonth(month, latest) < day) latest--;
  return latest;
}

MissingYear ReadMissingYear(std::string_view option, time_t now) {
  int year = 0;
  std::from_chars(option.data(), option.data() + option.size(), year);
  if (year > 0) return {year};
  tm local, utc;
  localtime_r(&now, &local);
  gmtime_r(&now, &utc);
  const auto dayOf = [](const tm& time) { return std::tuple(time.tm_year, time.tm_yday); };
  const tm& today = dayOf(local) < dayOf(utc) ? utc : local;
  return {today.tm_year + 1900, today.tm_mon + 1, today.tm_mday};
}

ShortText<11> ParseLogDate(std::string_view text, const DateLayout* layout, MissingYear yearOfShortDates) {
  ShortText<11> result;
  Date date = layout->read({text});
  if (date.year == missingYear) date.year = yearOfShortDates.Of(date.month, date.day);
  if (!date.IsValid()) {
    strcpy(result.text, corruptDateTime);
    return result;
  }
  memcpy(result.text, "  /   /    ", 12);
  PutTwoDigits(result.text, date.day);
  memcpy(result.text + 3, GetMonthAbbreviation(date.month), 3);
  PutTwoDigits(result.text + 7, date.year / 100);
  PutTwoDigits(result.text + 9, date.year % 100);
  return result;
}

// --- Times

namespace {

struct Time {
  int hour = -1;
  int minute = -1;
  int second = -1;
  bool IsValid() const { return hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second <= 60; }
};
constexpr Time noTime;

bool IsLetter(char c) {
  return (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
}

Time TimeOf(int64_t seconds) {
  if (seconds < 0) return noTime;
  DateTimeParts parts = SecondsToParts(seconds);
  return {parts.hour, parts.minute, parts.second};
}

// 13:55:36, with any character between the pairs.
Time ReadTimeAt(LogText text, size_t start) {
  return {text.Number(start, 2), text.Number(start + 3, 2), text.Number(start + 6, 2)};
}

// Hour, minute and second of one or two digits; the second may be missing.
Time ReadShortTime(LogText text, size_t* end = nullptr) {
  size_t hourDigits = text.CountDigits(0);
  size_t minute = hourDigits + 1;
  size_t minuteDigits = text.CountDigits(minute);
  size_t second = minute + minuteDigits + 1;
  size_t secondDigits = IsDigit(text[second]) ? text.CountDigits(second) : 0;
  if (hourDigits < 1 || hourDigits > 2 || minuteDigits < 1 || minuteDigits > 2 || secondDigits > 2) return noTime;
  if (end) *end = secondDigits ? second + secondDigits : second - 1;
  return {text.Number(0, hourDigits), text.Number(minute, minuteDigits),
          secondDigits ? text.Number(second, secondDigits) : 0};
}

int HourOfHalfDay(int hour, bool afternoon) {
  if (hour == 12) return afternoon ? 12 : 0;
  return afternoon && hour < 12 ? hour + 12 : hour;
}

// 1:15:00 PM
Time ReadHalfDayTime(LogText text) {
  size_t end = 0;
  Time time = ReadShortTime(text, &end);
  char marker = text[end + 1];
  if (time.IsValid()) time.hour = HourOfHalfDay(time.hour, marker != 'A' && marker != 'a');
  return time;
}

// Whether this number of two digits is the day of a date such as 2026-07-04, although a colon follows.
bool IsDayOfDate(LogText text, size_t number) {
  constexpr size_t yearAndMonth = 8;
  return number >= yearAndMonth && text[number - 1] == text[number - 4] && text.CountDigits(number - yearAndMonth) == 4;
}

// The first numbers are hour, minute and second. In a text with a date they begin before the first colon that
// stands between digits, behind that date.
Time ReadAnyTime(LogText text) {
  size_t start = 0;
  for (size_t colon = text.text.find(':'); colon != text.text.npos; colon = text.text.find(':', colon + 1)) {
    size_t hour = colon;
    while (hour > 0 && IsDigit(text[hour - 1])) hour--;
    if (colon - hour < 1 || colon - hour > 2 || text.CountDigits(colon + 1) != 2 || IsDayOfDate(text, hour)) continue;
    start = hour;
    break;
  }

  int numbers[3] = {-1, -1, 0};
  int count = 0;
  char halfDay = '\0';
  for (size_t i = start; i < text.size();) {
    if (size_t digits = text.CountDigits(i)) {
      if (count < 3) numbers[count++] = text.Number(i, std::min<size_t>(digits, 9));
      i += digits;
      continue;
    }
    char letter = static_cast<char>(text[i] | 0x20);
    char next = text[i + 1] == '.' ? text[i + 2] : text[i + 1];
    if ((letter == 'a' || letter == 'p') && (next | 0x20) == 'm') halfDay = letter;
    i++;
  }
  Time time = {numbers[0], numbers[1], numbers[2]};
  if (halfDay && time.IsValid()) time.hour = HourOfHalfDay(time.hour, halfDay == 'p');
  return time;
}

// 93000 is 09:30:00.
Time ReadPackedTime(LogText text) {
  if (text.size() > 6) return noTime;
  char padded[] = "000000";
  text.text.copy(padded + 6 - text.size(), text.size());
  LogText all{padded};
  return {all.Number(0, 2), all.Number(2, 2), all.Number(4, 2)};
}

// The date before the time has a year of four digits or of two.
Time ReadTimeBehindDate(LogText text) {
  return text.size() >= 17 ? ReadTimeAt(text, IsDigit(text[8]) ? 11 : 9) : noTime;
}

Time ReadTimeOfOneWord(LogText text) {
  return text.size() >= 5 && text.size() <= 12 ? ReadShortTime(text) : noTime;
}

// Oct 10 13:55:36 2000
Time ReadTimeInsideDate(LogText text) {
  const std::string_view raw = text.text;
  const size_t day = raw.find_first_not_of(' ', std::min(raw.find(' '), raw.size()));
  const size_t time = raw.find_first_not_of(' ', std::min(raw.find(' ', day), raw.size()));
  return time < raw.size() ? ReadTimeAt(text, time) : noTime;
}

}  // namespace

struct TimeLayout {
  std::string_view name;
  Time (*read)(LogText text);
};

// All names that the option may have. A text of a length that its layout cannot have is corrupt.
static constexpr TimeLayout timeLayouts[] = {
    {"auto", [](LogText text) { return text.size() >= 4 ? ReadAnyTime(text) : noTime; }},
    {"dd/mmm/yyyy:hh:mm:ss",
     [](LogText text) {
       const CommonLogDate date(text.text);
       return ReadTimeAt(date.text, date.TimeStart());
     }},
    {"mm/dd/yyyy:hh:mm:ss", ReadTimeBehindDate},
    {"yyyy/mm/dd hh:mm:ss", ReadTimeBehindDate},
    {"www mmm dd hh:mm:ss GMT-hh:mm yyyy",
     [](LogText text) { return text.size() == 34 ? ReadTimeAt(text, 11) : noTime; }},
    {"mmm dd hh:mm:ss yyyy", ReadTimeInsideDate},
    {"yyyymmddhhmmss",
     [](LogText text) {
       if (text.size() != 14 && text.size() != 12) return noTime;
       return Time{text.Number(8, 2), text.Number(10, 2), text.size() == 14 ? text.Number(12, 2) : 0};
     }},
    {"yymmdd-hhmmss",
     [](LogText text) {
       if (text.size() != 13) return noTime;
       return Time{text.Number(7, 2), text.Number(9, 2), text.Number(11, 2)};
     }},
    {"hh:mm:ss", [](LogText text) { return text.size() == 8 ? ReadTimeAt(text, 0) : noTime; }},
    {"hhmmss", ReadPackedTime},
    {"h:mm:ss",
     [](LogText text) {
       return text.size() == 8 ? ReadTimeAt(text, 0) : text.size() == 7 ? ReadShortTime(text) : noTime;
     }},
    {"h:m:s", ReadTimeOfOneWord},
    {"h:m:s GMT", ReadTimeOfOneWord},
    {"h:mm:ss GMT", ReadTimeOfOneWord},
    {"hhmm",
     [](LogText text) {
       if (text.size() != 4 && text.size() != 5) return noTime;
       return Time{text.Number(0, 2), text.Number(text.size() - 2, 2), 0};
     }},
    {"h:mm", [](LogText text) { return text.size() == 4 || text.size() == 5 ? ReadShortTime(text) : noTime; }},
    {"h:mm:ss AM/PM",
     [](LogText text) { return text.size() == 10 || text.size() == 11 ? ReadHalfDayTime(text) : noTime; }},
    {"h:mm AM/PM", [](LogText text) { return text.size() == 7 || text.size() == 8 ? ReadHalfDayTime(text) : noTime; }},
    {"seconds_since_jan1_1970", [](LogText text) { return TimeOf(ReadEpoch(text.text)); }},
    {"TAI64N", [](LogText text) { return text.size() == 24 ? TimeOf(ReadTai64(text.text)) : noTime; }},
};

const TimeLayout* ParseTimeFormatName(std::string_view name) {
  for (const TimeLayout& layout : timeLayouts) {
    if (layout.name == name) return &layout;
  }
  throw Error("$lang_messages.ERROR_LOG_TIME_FORMAT", {name});
}

ShortText<9> ParseLogTime(std::string_view text, const TimeLayout* layout) {
  ShortText<9> result;
  Time time = layout->read({text});
  if (!time.IsValid()) {
    strcpy(result.text, corruptDateTime);
    return result;
  }
  memcpy(result.text, "  :  :  ", 9);
  PutTwoDigits(result.text, time.hour);
  PutTwoDigits(result.text + 3, time.minute);
  PutTwoDigits(result.text + 6, time.second);
  return result;
}

// --- Both

bool IsNormalizedDateTime(std::string_view text) {
  constexpr std::string_view form = "00/xxx/0000 00:00:00";
  if (text.size() != form.size()) return false;
  for (size_t i = 0; i < form.size(); i++) {
    bool fits = form[i] == 'x' || (form[i] == '0' ? text[i] >= '0' && text[i] <= '9' : text[i] == form[i]);
    if (!fits) return false;
  }
  return true;
}

bool HoldsOnlyDate(std::string_view raw) {
  constexpr size_t mostDigits = 8;  // of "20001015"
  if (raw.find(':') != raw.npos) return false;
  const LogText text{raw};
  int parts = 0;
  for (size_t i = 0; i < text.size();) {
    if (const size_t digits = text.CountDigits(i)) {
      if (digits > mostDigits) return false;
      parts += digits > 4 ? 3 : 1;
      i += digits;
    } else if (IsLetter(text[i])) {
      parts += text.Month(i) != 0;
      while (IsLetter(text[i])) i++;
    } else {
      i++;
    }
  }
  return parts > 0 && parts <= 3;
}

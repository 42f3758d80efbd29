/*
 * Turns the date and time texts of log lines into the fixed forms "dd/mmm/yyyy" and "hh:mm:ss". A
 * layout name first becomes a number, which is both its place in a name table and its case in
 * ReadDate or ReadTime, so tables and switches must change together. The readers do not report
 * errors: a field that cannot be read becomes a value that IsValid refuses, and ParseLogDate and
 * ParseLogTime then return corruptDateTime. Dates without a year carry missingYear until
 * ParseLogDate asks MissingYear for one. Nothing is kept between calls.
 */
#include "foundation/log_dates.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>
#include <tuple>

#include "foundation/errors.h"

namespace {

// The place of a name is its number.
constexpr const char* dateFormatNames[] = {
    "",
    "dd/mmm/yyyy:hh:mm:ss",
    "www mmm dd hh:mm:ss GMT-hh:mm yyyy",
    "yyyy/mm/dd hh:mm:ss",
    "mm/dd/yyyy:hh:mm:ss",
    "mm/dd/yy",
    "mm/dd/yyyy",
    "dd/mm/yy",
    "dd/mm/yyyy",
    "ddmmmyy",
    "dd/mmm/yy",
    "dmmmyyyy",
    "d/mmm/yyyy",
    "mmm/dd/yyyy",
    "mmm/dd/yy",
    "yyyymmdd",
    "yymmdd",
    "yyyy/m/d",
    "yyyy/mm/dd",
    "mmddyyyy",
    "yyyymmddhhmmss",
    "yymmdd-hhmmss",
    "m/d/yy h:mm",
    "m/d/yy",
    "m/d/y",
    "y/m/d",
    "m/d/yyyy",
    "d/m/yyyy",
    "d/m/yy",
    "d/m/y",
    "mmdd",
    "mm/dd",
    "mmm/dd",
    "dd mmm",
    "mmm dd yyyy",
    "yyyy/mmm/dd",
    "mmmmm/dd/yyyy",
    "seconds_since_jan1_1970",
    "TAI64N",
    "auto",
    "mmm dd hh:mm:ss yyyy",
};

// Numbered apart from the dates: "yyyymmddhhmmss" is 20 there and 5 here, so a text that holds
// both needs a number from each table.
constexpr const char* timeFormatNames[] = {
    "",
    "dd/mmm/yyyy:hh:mm:ss",
    "mm/dd/yyyy:hh:mm:ss",
    "www mmm dd hh:mm:ss GMT-hh:mm yyyy",
    "yyyy/mm/dd hh:mm:ss",
    "yyyymmddhhmmss",
    "yymmdd-hhmmss",
    "m/d/yy h:mm",
    "hh:mm:ss",
    "hhmmss",
    "h:mm:ss",
    "h:m:s",
    "hhmm",
    "h:mm",
    "h:mm:ss AM/PM",
    "h:mm AM/PM",
    "seconds_since_jan1_1970",
    "TAI64N",
    "auto",
    "mmm dd hh:mm:ss yyyy",
};

// Named, but no text can be read by them.
constexpr int dateFormatWithoutRule = 10;
constexpr int timeFormatWithoutRule = 7;

struct Alias {
  std::string_view name;
  std::string_view meaning;
};
// A meaning must be spelled exactly as in the name table, or the alias ends as an unknown name.
// "yyyy-mm-dd" becomes "yyyy/m/d" and so 17, whose reader does not look at which separator is
// used.
constexpr Alias dateFormatAliases[] = {
    {"dd/mmm/yyyy hh:mm:ss", "dd/mmm/yyyy:hh:mm:ss"},
    {"mmm dd", "mmm/dd"},
    {"ddmmmyyyy", "dmmmyyyy"},
    {"dd/mmm/yyyy", "d/mmm/yyyy"},
    {"yyyy-mm-dd", "yyyy/m/d"},
};
constexpr Alias timeFormatAliases[] = {
    {"h:mm:ss GMT", "h:m:s"},
    {"h:m:s GMT", "h:m:s"},
};

// 0 when the name is in neither list.
template <class Names, class Aliases>
int FindFormat(std::string_view name, const Names& names, const Aliases& aliases) {
  for (const Alias& alias : aliases)
    if (name == alias.name) name = alias.meaning;
  // Place 0 holds the empty name and also means "not found", so the search begins behind it.
  auto found = std::find(std::begin(names) + 1, std::end(names), name);
  return found == std::end(names) ? 0 : static_cast<int>(found - std::begin(names));
}

// The characters of a text past its end are NUL, so that a text that is too short reads as one that does not fit.
struct Text {
  std::string_view text;
  char operator[](size_t i) const { return i < text.size() ? text[i] : '\0'; }
  size_t size() const { return text.size(); }

  // The number of exactly `length` digits at `start`, of which the first may be a blank; -1 when there is none.
  int Number(size_t start, size_t length) const {
    int number = 0;
    for (size_t i = start; i < start + length; i++) {
      char c = (*this)[i];
      // Logs pad with blanks: " 5" at length 2 is 5. A lone blank at length 1 is no number.
      if (c == ' ' && i == start && length > 1) continue;
      if (!IsDigit(c)) return -1;
      number = number * 10 + (c - '0');
    }
    // A length of 0 gives 0, which IsValid refuses as a day or month.
    return number;
  }
  // The test comes first because substr throws when the start lies beyond the end.
  int Month(size_t start) const { return start < size() ? ParseMonth(text.substr(start)) : 0; }
  size_t CountDigits(size_t start) const {
    // Needs no bounds test: the NUL past the end stops the count.
    size_t end = start;
    while (IsDigit((*this)[end])) end++;
    return end - start;
  }
  // The next run of digits at or after `start`.
  size_t FindDigit(size_t start) const {
    while (start < size() && !IsDigit(text[start])) start++;
    // Without a further digit this is a place at or past the end, where CountDigits gives 0.
    return start;
  }
};

// The -1 of a failed Number can be stored here unchecked, since IsValid refuses it later. That
// keeps the readers free of tests for single fields.
struct Date {
  int year = -1;
  int month = -1;
  int day = -1;
  bool IsValid() const {
    // Every month has 28 days, so only later days need the look-up, where the year decides about
    // 29 February.
    return year >= 0 && year <= 9999 && month >= 1 && month <= 12 && day >= 1 &&
           (day <= 28 || day <= GetDaysInMonth(month, year));
  }
};
constexpr Date noDate;
// Lies above the largest year that IsValid accepts, so a date whose year is not filled in counts
// as corrupt.
constexpr int missingYear = 10'000;  // the layout has none

// 79 becomes 2079 and 80 becomes 1980; the -1 of a failed read passes through. ReadAnyYearFirst
// and ReadAnyDate draw the line elsewhere, at 70 and 30.
int CenturyOf(int twoDigitYear) {
  return twoDigitYear < 0 ? -1 : twoDigitYear + (twoDigitYear < 80 ? 2000 : 1900);
}

// A year of four digits when there are so many, else of two.
int YearAt(Text text, size_t start) {
  return text.CountDigits(start) >= 4 ? text.Number(start, 4) : CenturyOf(text.Number(start, 2));
}

// 10/Oct/2000:13:55:36 -0700, also in brackets and with a day of one digit.
struct CommonLogDate {
  // All other places follow from the width of the day. In "10/Oct/2000:13:55:36" it is 2, so the
  // month begins at 3, the year at 7 and the time at 12. A blank in front counts as part of a day
  // of two characters.
  explicit CommonLogDate(std::string_view raw) : text{raw.starts_with('[') ? raw.substr(1) : raw} {
    dayDigits = text[0] == ' ' ? 2 : text.CountDigits(0);
  }
  Date GetDate() const {
    // The cap of three digits keeps a long run of digits from overflowing the int.
    return {text.Number(dayDigits + 5, 4), text.Month(dayDigits + 1), text.Number(0, std::min<size_t>(dayDigits, 3))};
  }
  size_t TimeStart() const { return dayDigits + 10; }

  Text text;
  size_t dayDigits;
};

// Day and month of one or two digits each and a year of one, two or four, with one character between them.
Date ReadShortFields(Text text, bool dayFirst) {
  // Each field begins one character after the digits of the one before. In "1/5/03 14:30" they
  // begin at 0, 2 and 4; what follows the year is not looked at, which lets layout 22 use this
  // function for a text with a time.
  size_t firstDigits = text.CountDigits(0);
  size_t second = firstDigits + 1;
  size_t secondDigits = text.CountDigits(second);
  size_t year = second + secondDigits + 1;
  size_t yearDigits = text.CountDigits(year);
  if (firstDigits < 1 || firstDigits > 2 || secondDigits < 1 || secondDigits > 2 || yearDigits < 1) return noDate;
  int first = text.Number(0, firstDigits);
  int other = text.Number(second, secondDigits);
  // A single digit counts from 2000, so 3 is 2003.
  int fullYear = yearDigits == 1 ? 2000 + text.Number(year, 1) : YearAt(text, year);
  return dayFirst ? Date{fullYear, other, first} : Date{fullYear, first, other};
}

// 2000/1/5 and 2000-01-05.
Date ReadYearFirst(Text text) {
  size_t monthDigits = text.CountDigits(5);
  size_t day = 5 + monthDigits + 1;
  if (monthDigits < 1 || monthDigits > 2 || IsDigit(text[4])) return noDate;
  // ReadDate admits 8 to 10 characters, and the month has at most two digits, so the day begins at
  // 8 at the latest and the remaining length cannot wrap below zero. In "2000-1-5" the day begins
  // at 7 and has one digit.
  return {text.Number(0, 4), text.Number(5, monthDigits), text.Number(day, text.size() - day)};
}

// A year of any length comes first.
Date ReadAnyYearFirst(Text text) {
  size_t yearDigits = text.CountDigits(0);
  size_t month = yearDigits + 1;
  size_t monthDigits = text.CountDigits(month);
  size_t day = month + monthDigits + 1;
  size_t dayDigits = text.CountDigits(day);
  if (yearDigits < 1 || yearDigits > 4 || monthDigits < 1 || monthDigits > 2 || dayDigits < 1 || dayDigits > 2)
    return noDate;
  int year = text.Number(0, yearDigits);
  // 69 becomes 2069 and 70 becomes 1970.
  if (year < 100) year += year < 70 ? 2000 : 1900;
  return {year, text.Number(month, monthDigits), text.Number(day, dayDigits)};
}

// A month by name, then the day and the year with anything between them.
Date ReadMonthNameFirst(Text text) {
  // Starts behind the three letters that suffice for the month and passes over the rest of a
  // longer name: in "October 5, 2000" the day is found at 8 and the year at 11.
  size_t day = text.FindDigit(3);
  // With at most two digits for the day, the year may follow directly: "Oct102000" is 10 October
  // 2000.
  size_t dayDigits = std::min<size_t>(text.CountDigits(day), 2);
  size_t year = text.FindDigit(day + dayDigits);
  return {YearAt(text, year), text.Month(0), text.Number(day, dayDigits)};
}

// Oct 10 13:55:36 2000
Date ReadDateAroundTime(Text text) {
  size_t day = text.FindDigit(3);
  size_t dayDigits = text.CountDigits(day);
  size_t time = text.text.find_first_not_of(' ', day + dayDigits);
  // Looks for the blank behind the time, then for what follows it: 15 and 16 in the example. When
  // there is no blank, min turns npos into the end of the text, from which the second search gives
  // npos, and the date is refused.
  size_t year = text.text.find_first_not_of(' ', std::min(text.text.find(' ', time), text.size()));
  if (dayDigits > 2 || year == text.text.npos) return noDate;
  return {text.Number(year, 4), text.Month(0), text.Number(day, dayDigits)};
}

// Seconds since 1970, as a text of up to ten characters or with a fraction, else milliseconds. -1 when that gives
// no plausible time.
int64_t ReadEpoch(std::string_view text) {
  int64_t number = 0;
  size_t digits = Text{text}.CountDigits(0);
  // Fifteen digits fit into the 64 bits with room to spare, so the sum below cannot overflow.
  if (digits > 15) return -1;
  for (char c : text.substr(0, digits)) number = number * 10 + (c - '0');
  // "1000000000" is seconds, and so is "1000000000.123", whose digits were counted up to the
  // point; "1000000000123" is divided down to the same second.
  if (text.size() > 10 && text.find('.') == text.npos) number /= 1000;
  constexpr int64_t earliest = 22'896'000;
  // Keeps small stray numbers, and a text without leading digits, which reads as 0, from becoming
  // dates at the start of 1970.
  return number < earliest ? -1 : number;
}

// The first character of a TAI64N label marks the era, the next 15 count seconds, the rest are nanoseconds.
int64_t ReadTai64(std::string_view text) {
  // The copy ends behind the seconds; strtoll would otherwise read on into the nanoseconds. Both
  // callers test the length first, as substr throws on an empty text.
  return strtoll(std::string(text.substr(1, 15)).c_str(), nullptr, 16);
}

// The -1 of ReadEpoch must not reach the conversion, which would be given a moment before 1970.
Date DateOf(int64_t seconds) {
  if (seconds < 0) return noDate;
  DateTimeParts parts = SecondsToParts(seconds);
  return {parts.year, parts.month, parts.day};
}

// Any order of day, month and year, as long as a month of two digits comes before the day. The year may be missing.
Date ReadAnyDate(Text text) {
  constexpr int unknown = -1;
  Date date;
  for (size_t i = 0; i < text.size() && (date.year == unknown || date.month == unknown || date.day == unknown);) {
    if (size_t digits = text.CountDigits(i)) {
      int number = text.Number(i, std::min<size_t>(digits, 9));
      i += digits;
      if (date.day != unknown && date.month != unknown) {
        // Here i already stands behind the number. In "Oct 10 13:55:36 2000" the 13 is followed by
        // a colon and a digit, so the whole time is skipped and 2000 becomes the year.
        if (digits <= 2 && text[i] == ':' && IsDigit(text[i + 1])) {  // the time, with the year behind it
          // Without a blank this is npos, which ends the loop and leaves the year missing.
          i = text.text.find(' ', i);
          continue;
        }
        date.year = number < 30 ? 2000 + number : number < 100 ? 1900 + number : number;
      } else if (number >= 32) {
        // Too large for a day or month, so it can only be the year: 99 is 1999.
        date.year = number < 100 ? 1900 + number : number;
      } else {
        (date.month == unknown ? date.month : date.day) = number;
      }
    } else if (std::isalpha(static_cast<unsigned char>(text[i]))) {
      if (int month = text.Month(i)) {
        // A number before the name was taken for the month and turns out to be the day: in "10 Oct
        // 2000" the 10 moves over when "Oct" is met.
        if (date.month != unknown) date.day = date.month;
        date.month = month;
      }
      while (std::isalpha(static_cast<unsigned char>(text[i]))) i++;
    } else {
      i++;
    }
  }
  if (date.year == unknown && date.month != unknown && date.day != unknown) date.year = missingYear;
  // The range is narrower than in IsValid because the year was picked by its looks; an arbitrary
  // number such as 5000 is not accepted.
  return date.year == missingYear || (date.year >= 1971 && date.year <= 2099) ? date : noDate;
}

// A layout reads texts of the lengths that it can have, and hands others to a related layout.
Date ReadDate(std::string_view raw, int format) {
  Text text{raw};
  size_t length = raw.size();
  // The hand-overs must not form a circle, or the recursion would not end. "10/5/2000" under
  // layout 31 goes on to 30, 15 and 23, which reads it as 5 October 2000.
  auto readAs = [&](int otherFormat) { return ReadDate(raw, otherFormat); };
  switch (format) {
    case 1:
      return CommonLogDate(raw).GetDate();
    case 2:
      if (length != 34) return readAs(1);
      // Fixed places, as the length is known: month at 4, day at 8, time at 11 (see ReadTime) and
      // year at 30.
      return {text.Number(30, 4), text.Month(4), text.Number(8, 2)};
    case 3:
      if (length < 19) return noDate;
      return {text.Number(0, 4), text.Number(5, 2), text.Number(8, 2)};
    case 4:
      if (length < 17) return noDate;
      return {YearAt(text, 6), text.Number(0, 2), text.Number(3, 2)};
    case 5:
      if (length != 8) return readAs(29);
      return {CenturyOf(text.Number(6, 2)), text.Number(0, 2), text.Number(3, 2)};
    case 6:
      if (length != 8 && length != 10) return noDate;
      return {YearAt(text, 6), text.Number(0, 2), text.Number(3, 2)};
    case 7:
      if (length != 8) return readAs(6);
      return {CenturyOf(text.Number(6, 2)), text.Number(3, 2), text.Number(0, 2)};
    case 8:
      if (length != 10) return readAs(7);
      return {text.Number(6, 4), text.Number(3, 2), text.Number(0, 2)};
    case 9:
      if (length != 7) return readAs(21);
      return {CenturyOf(text.Number(5, 2)), text.Month(2), text.Number(0, 2)};
    case 11:
      if (length != 8 && length != 9) return readAs(9);
      // Counted from the end, since the day has one digit or two: in "5Oct2000" the year begins at
      // 4 and the month at 1, in "10Oct2000" at 5 and 2.
      return {text.Number(length - 4, 4), text.Month(length - 7), text.Number(0, length - 7)};
    case 12:
      if (length != 10 && length != 11) return readAs(16);
      // As above, with two separators: the day has length - 9 digits.
      return {text.Number(length - 4, 4), text.Month(length - 8), text.Number(0, length - 9)};
    case 13:
      if (length != 11 && length != 12) return readAs(11);
      return ReadMonthNameFirst(text);
    case 14:
      if (length != 9) return readAs(32);
      return {CenturyOf(text.Number(7, 2)), text.Month(0), text.Number(4, 2)};
    case 15:
      if (length != 8) return readAs(23);
      return {text.Number(0, 4), text.Number(4, 2), text.Number(6, 2)};
    case 16:
      if (length != 6) return readAs(26);
      return {CenturyOf(text.Number(0, 2)), text.Number(2, 2), text.Number(4, 2)};
    case 17:
    case 18:
      return length >= 8 && length <= 10 ? ReadYearFirst(text) : noDate;
    case 19:
      if (length != 8) return readAs(18);
      return {text.Number(4, 4), text.Number(0, 2), text.Number(2, 2)};
    case 20:
      if (length != 14) return readAs(autoDateFormat);
      return {text.Number(0, 4), text.Number(4, 2), text.Number(6, 2)};
    case 21:
      if (length != 13) return readAs(4);
      return {CenturyOf(text.Number(0, 2)), text.Number(2, 2), text.Number(4, 2)};
    case 22:
      // The longest text that fits, such as "10/10/00 13:55", has 14 characters.
      return length < 15 ? ReadShortFields(text, false) : noDate;
    case 23:
    case 24:
    case 26:
      return ReadShortFields(text, false);
    case 25:
      return ReadAnyYearFirst(text);
    case 27:
    case 28:
    case 29:
      return ReadShortFields(text, true);
    case 30:
      if (length != 4) return readAs(15);
      return {missingYear, text.Number(0, 2), text.Number(2, 2)};
    case 31:
      if (length != 5) return readAs(30);
      return {missingYear, text.Number(0, 2), text.Number(3, 2)};
    case 32:
      if (length != 5 && length != 6) return readAs(22);
      // "Oct/5" leaves one digit for the day, "Oct/10" two.
      return {missingYear, text.Month(0), text.Number(4, length - 4)};
    case 33:
      if (length != 6) return readAs(17);
      return {missingYear, text.Month(3), text.Number(0, 2)};
    case 34:
      if (length != 11 && length != 12) return readAs(33);
      return ReadMonthNameFirst(text);
    case 35:
      if (length != 11) return readAs(34);
      return {text.Number(0, 4), text.Month(5), text.Number(9, 2)};
    case 36:
      return ReadMonthNameFirst(text);
    case 37:
      return DateOf(ReadEpoch(raw));
    case 38:
      if (length != 24) return readAs(35);
      return DateOf(ReadTai64(raw));
    case autoDateFormat:
      return ReadAnyDate(text);
    case 40:
      return length >= 20 ? ReadDateAroundTime(text) : noDate;
    default:
      return noDate;
  }
}

struct Time {
  int hour = -1;
  int minute = -1;
  int second = -1;
  // Second 60 is let through for leap seconds.
  bool IsValid() const { return hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second <= 60; }
};
constexpr Time noTime;

Time TimeOf(int64_t seconds) {
  if (seconds < 0) return noTime;
  DateTimeParts parts = SecondsToParts(seconds);
  return {parts.hour, parts.minute, parts.second};
}

// 13:55:36, with any character between the pairs.
Time ReadTimeAt(Text text, size_t start) {
  return {text.Number(start, 2), text.Number(start + 3, 2), text.Number(start + 6, 2)};
}

// Hour, minute and second of one or two digits; the second may be missing.
Time ReadShortTime(Text text, size_t* end = nullptr) {
  size_t hourDigits = text.CountDigits(0);
  size_t minute = hourDigits + 1;
  size_t minuteDigits = text.CountDigits(minute);
  size_t second = minute + minuteDigits + 1;
  size_t secondDigits = IsDigit(text[second]) ? text.CountDigits(second) : 0;
  if (hourDigits < 1 || hourDigits > 2 || minuteDigits < 1 || minuteDigits > 2 || secondDigits > 2) return noTime;
  // Points at the character behind the last digit in both cases: at 7 in "1:15:00 PM" and at 4 in
  // "1:15 PM", where the place assumed for the second already holds the P.
  if (end) *end = secondDigits ? second + secondDigits : second - 1;
  return {text.Number(0, hourDigits), text.Number(minute, minuteDigits),
          secondDigits ? text.Number(second, secondDigits) : 0};
}

// 12 AM is hour 0, 12 PM stays 12 and 1 PM becomes 13. An hour above 12 is left as it is, even
// with PM.
int HourOfHalfDay(int hour, bool afternoon) {
  if (hour == 12) return afternoon ? 12 : 0;
  return afternoon && hour < 12 ? hour + 12 : hour;
}

// 1:15:00 PM
Time ReadHalfDayTime(Text text) {
  size_t end = 0;
  Time time = ReadShortTime(text, &end);
  char marker = text[end + 1];
  // Only an A makes it morning; another character in that place counts as afternoon.
  if (time.IsValid()) time.hour = HourOfHalfDay(time.hour, marker != 'A' && marker != 'a');
  return time;
}

// The first numbers are hour, minute and second. In a text with a date they begin before the first colon that
// stands between digits.
Time ReadAnyTime(Text text) {
  size_t start = 0;
  for (size_t colon = text.text.find(':'); colon != text.text.npos; colon = text.text.find(':', colon + 1)) {
    size_t hour = colon;
    while (hour > 0 && IsDigit(text[hour - 1])) hour--;
    // Wants one or two digits before the colon and exactly two behind it. In
    // "10/Oct/2000:13:55:36" the first colon follows four digits and is passed over; the second
    // one puts the start at 12, on the hour.
    if (colon - hour < 1 || colon - hour > 2 || text.CountDigits(colon + 1) != 2) continue;
    start = hour;
    break;
  }

  // A missing second counts as 0, while a missing hour or minute leaves -1 and makes the time
  // invalid.
  int numbers[3] = {-1, -1, 0};
  int count = 0;
  char halfDay = '\0';
  for (size_t i = start; i < text.size();) {
    if (size_t digits = text.CountDigits(i)) {
      // Numbers after the third are skipped, but the scan goes on, because the half-day marker may
      // still follow.
      if (count < 3) numbers[count++] = text.Number(i, std::min<size_t>(digits, 9));
      i += digits;
      continue;
    }
    char letter = static_cast<char>(text[i] | 0x20);
    // Looks past one point, so that "p.m." is recognized like "PM"; the bit 0x20 makes letters
    // lower case.
    char next = text[i + 1] == '.' ? text[i + 2] : text[i + 1];
    if ((letter == 'a' || letter == 'p') && (next | 0x20) == 'm') halfDay = letter;
    i++;
  }
  Time time = {numbers[0], numbers[1], numbers[2]};
  if (halfDay && time.IsValid()) time.hour = HourOfHalfDay(time.hour, halfDay == 'p');
  return time;
}

// 93000 is 09:30:00.
Time ReadPackedTime(Text text) {
  // Also guards the subtraction below, which would wrap for a longer text.
  if (text.size() > 6) return noTime;
  char padded[] = "000000";
  // The text is set against the right end of the zeros: "930" becomes 000930, which is 00:09:30.
  text.text.copy(padded + 6 - text.size(), text.size());
  Text all{padded};
  return {all.Number(0, 2), all.Number(2, 2), all.Number(4, 2)};
}

Time ReadTime(std::string_view raw, int format) {
  Text text{raw};
  size_t length = raw.size();
  switch (format) {
    case 1: {
      CommonLogDate date(raw);
      // The same parser as for the date gives the start, so brackets and short days shift both
      // alike.
      return ReadTimeAt(date.text, date.TimeStart());
    }
    case 2:
    case 4:
      // The date before it has a year of four digits or of two.
      return length >= 17 ? ReadTimeAt(text, IsDigit(text[8]) ? 11 : 9) : noTime;
    case 3:
      return length == 34 ? ReadTimeAt(text, 11) : noTime;
    case 5:
      return length == 14 ? Time{text.Number(8, 2), text.Number(10, 2), text.Number(12, 2)} : noTime;
    case 6:
      return length == 13 ? Time{text.Number(7, 2), text.Number(9, 2), text.Number(11, 2)} : noTime;
    case 8:
      return length == 8 ? ReadTimeAt(text, 0) : noTime;
    case 9:
      return ReadPackedTime(text);
    case 10:
      return length == 8 ? ReadTimeAt(text, 0) : length == 7 ? ReadShortTime(text) : noTime;
    case 11:
      return length >= 5 && length <= 12 ? ReadShortTime(text) : noTime;
    case 12:
      // The minute is taken from the end, which allows "1355" as well as "13:55".
      return length == 4 || length == 5 ? Time{text.Number(0, 2), text.Number(length - 2, 2), 0} : noTime;
    case 13:
      return length == 4 || length == 5 ? ReadShortTime(text) : noTime;
    case 14:
      return length == 10 || length == 11 ? ReadHalfDayTime(text) : noTime;
    case 15:
      return length == 7 || length == 8 ? ReadHalfDayTime(text) : noTime;
    case 16:
      return TimeOf(ReadEpoch(raw));
    case 17:
      return length == 24 ? TimeOf(ReadTai64(raw)) : noTime;
    case autoTimeFormat:
      return length >= 4 ? ReadAnyTime(text) : noTime;
    case 19: {
      // The layout of ReadDateAroundTime: two steps over blanks lead to the day and then to the
      // time, at 4 and 7 in "Oct 10 13:55:36 2000". A step that fails gives npos, which the
      // comparison with the length refuses.
      size_t day = text.text.find_first_not_of(' ', std::min(raw.find(' '), length));
      size_t time = text.text.find_first_not_of(' ', std::min(raw.find(' ', day), length));
      return time < length ? ReadTimeAt(text, time) : noTime;
    }
    default:
      return noTime;
  }
}

}  // namespace

int ParseDateFormatName(RunContext& ctx, std::string_view name) {
  int format = FindFormat(name, dateFormatNames, dateFormatAliases);
  // RaiseMessage does not return, so callers receive a number other than 0 and
  // dateFormatWithoutRule.
  if (format == 0 || format == dateFormatWithoutRule) RaiseMessage(ctx, "$lang_messages.ERROR_LOG_DATE_FORMAT", {name});
  return format;
}

int ParseTimeFormatName(RunContext& ctx, std::string_view name) {
  int format = FindFormat(name, timeFormatNames, timeFormatAliases);
  // "m/d/yy h:mm" is refused here although it is accepted as a date layout.
  if (format == 0 || format == timeFormatWithoutRule) RaiseMessage(ctx, "$lang_messages.ERROR_LOG_TIME_FORMAT", {name});
  return format;
}

// Gives the latest year in which the day is not after the last known day: with 5 January 2024 as
// that day, 31 December belongs to 2023 and 5 January to 2024.
int MissingYear::Of(int month, int day) const {
  int latest = month > lastMonth || (month == lastMonth && day > lastDay) ? year - 1 : year;
  // 29 February goes back to a year that has it: from March 2023 that is 2020. The bound of 0 ends
  // the search in any case.
  if (month != 2 || day != 29) return latest;
  while (latest > 0 && GetDaysInMonth(month, latest) < day) latest--;
  return latest;
}

MissingYear ReadMissingYear(std::string_view option, time_t now) {
  int year = 0;
  // Leaves the year at 0 when the option does not begin with a number, so that today's date is
  // used.
  std::from_chars(option.data(), option.data() + option.size(), year);
  if (year > 0) return {year};
  tm local, utc;
  localtime_r(&now, &local);
  gmtime_r(&now, &utc);
  const auto dayOf = [](const tm& time) { return std::tuple(time.tm_year, time.tm_yday); };
  // The log may be in either zone, so the later day counts. At 20:00 on 31 December 2023, five
  // hours behind UTC, it is already 1 January 2024 there; going by the local day would put an
  // entry of 1 January into 2023.
  const tm& today = dayOf(local) < dayOf(utc) ? utc : local;
  return {today.tm_year + 1900, today.tm_mon + 1, today.tm_mday};
}

ShortText<11> ParseLogDate(std::string_view text, int format, MissingYear yearOfShortDates) {
  ShortText<11> result;
  Date date = ReadDate(text, format);
  // Must come before the test, which refuses missingYear.
  if (date.year == missingYear) date.year = yearOfShortDates.Of(date.month, date.day);
  if (!date.IsValid()) {
    strcpy(result.text, corruptDateTime);
    return result;
  }
  // Eleven characters and the NUL; the fields are then written between the slashes without
  // touching it. "1/5/03" under layout 23 ends as "05/Jan/2003".
  memcpy(result.text, "  /   /    ", 12);
  PutTwoDigits(result.text, date.day);
  memcpy(result.text + 3, GetMonthAbbreviation(date.month), 3);
  // The year goes in as two pairs, 20 and 03, which keeps leading zeros.
  PutTwoDigits(result.text + 7, date.year / 100);
  PutTwoDigits(result.text + 9, date.year % 100);
  return result;
}

ShortText<9> ParseLogTime(std::string_view text, int format) {
  ShortText<9> result;
  Time time = ReadTime(text, format);
  if (!time.IsValid()) {
    // strcpy does not test the size, so corruptDateTime has to fit into this result as well as
    // into the longer one for dates.
    strcpy(result.text, corruptDateTime);
    return result;
  }
  memcpy(result.text, "  :  :  ", 9);
  PutTwoDigits(result.text, time.hour);
  PutTwoDigits(result.text + 3, time.minute);
  PutTwoDigits(result.text + 6, time.second);
  return result;
}

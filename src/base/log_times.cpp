/*
 * Turns the time of day in a log text into the form "14:03:09", or into "{corrupt}" when it does
 * not fit. ParseTimeFormatName looks a name up in a constant table, and ParseLogTime calls the
 * reader in the row it is given. Readers pick out the numbers by position or by scanning and may
 * hand back fields out of range, as the range check comes afterwards in ParseLogTime.
 * HoldsOnlyDate does without the table and judges a raw text by its groups of digits and letters.
 */
#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "base/log_date_text.h"
#include "base/log_dates.h"

namespace {

// Starts out invalid, as -1 fails the range checks. Second 60 passes because leap seconds are
// written that way.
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

// A negative count becomes noTime, which ParseLogTime turns into the corrupt mark.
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
  // Seconds count only if a digit stands here. In "1:15 PM" index 5 holds the P, so the second is
  // 0 and the end is 4, right behind the minutes.
  size_t secondDigits = IsDigit(text[second]) ? text.CountDigits(second) : 0;
  if (hourDigits < 1 || hourDigits > 2 || minuteDigits < 1 || minuteDigits > 2 || secondDigits > 2) return noTime;
  if (end) *end = secondDigits ? second + secondDigits : second - 1;
  return {text.Number(0, hourDigits), text.Number(minute, minuteDigits),
          secondDigits ? text.Number(second, secondDigits) : 0};
}

// 12 AM is hour 0, 12 PM stays 12 and 1 PM becomes 13. Hours above 12 are kept as they are.
int HourOfHalfDay(int hour, bool afternoon) {
  if (hour == 12) return afternoon ? 12 : 0;
  return afternoon && hour < 12 ? hour + 12 : hour;
}

// 1:15:00 PM
Time ReadHalfDayTime(LogText text) {
  size_t end = 0;
  Time time = ReadShortTime(text, &end);
  // One character lies between time and marker: in "1:15:00 PM" the end is 7 and the P is at 8.
  // Anything but an A counts as afternoon.
  char marker = text[end + 1];
  if (time.IsValid()) time.hour = HourOfHalfDay(time.hour, marker != 'A' && marker != 'a');
  return time;
}

// The first numbers are hour, minute and second. In a text with a date they begin before the first colon that
// stands between digits.
Time ReadAnyTime(LogText text) {
  size_t start = 0;
  for (size_t colon = text.text.find(':'); colon != text.text.npos; colon = text.text.find(':', colon + 1)) {
    size_t hour = colon;
    while (hour > 0 && IsDigit(text[hour - 1])) hour--;
    // The hour needs one or two digits before the colon and two behind it. In
    // "05/Mar/2024:14:03:09" the first colon follows four digits and is passed over, so reading
    // starts at the 14. If no colon fits, it starts at the front.
    if (colon - hour < 1 || colon - hour > 2 || text.CountDigits(colon + 1) != 2) continue;
    start = hour;
    break;
  }

  int numbers[3] = {-1, -1, 0};
  int count = 0;
  char halfDay = '\0';
  for (size_t i = start; i < text.size();) {
    if (size_t digits = text.CountDigits(i)) {
      // Numbers after the third, such as a zone offset behind the seconds, are skipped. At most
      // nine digits are converted, which fits an int.
      if (count < 3) numbers[count++] = text.Number(i, std::min<size_t>(digits, 9));
      i += digits;
      continue;
    }
    char letter = static_cast<char>(text[i] | 0x20);
    // Looks past a dot, so that "p.m." is found like "PM".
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
  // Must come before the copy, which would start in front of the buffer if the text were longer.
  if (text.size() > 6) return noTime;
  char padded[] = "000000";
  // Right-aligned over the zeros: "93000" goes to index 1 and gives "093000".
  text.text.copy(padded + 6 - text.size(), text.size());
  LogText all{padded};
  return {all.Number(0, 2), all.Number(2, 2), all.Number(4, 2)};
}

// The date before the time has a year of four digits or of two.
Time ReadTimeBehindDate(LogText text) {
  // In "03/05/2024:14:03:09" index 8 is a digit of the year and the time begins at 11. In
  // "03/05/24:14:03:09", 17 characters long, it is the separator and the time begins at 9.
  return text.size() >= 17 ? ReadTimeAt(text, IsDigit(text[8]) ? 11 : 9) : noTime;
}

// The limits span "9:5:7" to "14:03:09 GMT"; what follows the seconds is not looked at.
Time ReadTimeOfOneWord(LogText text) {
  return text.size() >= 5 && text.size() <= 12 ? ReadShortTime(text) : noTime;
}

// Oct 10 13:55:36 2000
Time ReadTimeInsideDate(LogText text) {
  const std::string_view raw = text.text;
  // Skips runs of spaces, as a day of one digit may be padded. With fewer than three words the
  // search ends in npos, and there is no time.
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
       if (text.size() != 14) return noTime;
       return Time{text.Number(8, 2), text.Number(10, 2), text.Number(12, 2)};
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
       // Counting the minute from the end serves both "1403" and "14:03".
       return Time{text.Number(0, 2), text.Number(text.size() - 2, 2), 0};
     }},
    {"h:mm", [](LogText text) { return text.size() == 4 || text.size() == 5 ? ReadShortTime(text) : noTime; }},
    {"h:mm:ss AM/PM",
     [](LogText text) { return text.size() == 10 || text.size() == 11 ? ReadHalfDayTime(text) : noTime; }},
    {"h:mm AM/PM", [](LogText text) { return text.size() == 7 || text.size() == 8 ? ReadHalfDayTime(text) : noTime; }},
    {"seconds_since_jan1_1970", [](LogText text) { return TimeOf(ReadEpoch(text.text)); }},
    {"TAI64N", [](LogText text) { return text.size() == 24 ? TimeOf(ReadTai64(text.text)) : noTime; }},
};

// Names must match exactly, case included. The result points into the static table, so it stays
// valid and nobody frees it.
const TimeLayout* ParseTimeFormatName(std::string_view name) {
  for (const TimeLayout& layout : timeLayouts) {
    if (layout.name == name) return &layout;
  }
  throw Error("$lang_messages.ERROR_LOG_TIME_FORMAT", {name});
}

bool HoldsOnlyDate(std::string_view raw) {
  constexpr size_t mostDigits = 8;  // of "20001015"
  if (raw.find(':') != raw.npos) return false;
  const LogText text{raw};
  int parts = 0;
  for (size_t i = 0; i < text.size();) {
    if (const size_t digits = text.CountDigits(i)) {
      if (digits > mostDigits) return false;
      // A longer run, as in "20001015", stands for day, month and year at once. "14-Mar-24" has
      // three parts, "14-Mar-24 0930" four and thus more than a date.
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

ShortText<9> ParseLogTime(std::string_view text, const TimeLayout* layout) {
  ShortText<9> result;
  Time time = layout->read({text});
  if (!time.IsValid()) {
    strcpy(result.text, corruptDateTime);
    return result;
  }
  // Nine bytes are the eight characters and the closing zero; the digits then replace the blanks.
  memcpy(result.text, "  :  :  ", 9);
  PutTwoDigits(result.text, time.hour);
  PutTwoDigits(result.text + 3, time.minute);
  PutTwoDigits(result.text + 6, time.second);
  return result;
}

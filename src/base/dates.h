#pragma once

#include <cstdint>
#include <string_view>

// Dates and times have one form in the whole program: "05/Mar/2024 14:03:09", in UTC unless a name says otherwise.
// A period is written with its finer parts blanked: "__/Mar/2024 __:__:__". Times are 64-bit seconds since 1970.

// A short text that is returned by value; the pointers live as long as the object.
template <int maximumLength>
struct ShortText {
  char text[maximumLength + 1] = {};
  const char* c_str() const { return text; }
  operator std::string_view() const { return text; }
};

struct DateTimeParts {
  int year = 0;
  int month = 0;  // from 1
  int day = 0;    // from 1
  int hour = 0;
  int minute = 0;
  int second = 0;
};

inline void PutTwoDigits(char* place, int number) {
  place[0] = static_cast<char>('0' + number / 10);
  place[1] = static_cast<char>('0' + number % 10);
}

// "Jan" to "Dec"; the month is 1 to 12.
const char* GetMonthAbbreviation(int month);
// The month whose English abbreviation the text begins with, in any case; 0 when there is none.
int ParseMonth(std::string_view text);
int GetDaysInMonth(int month, int year);
// 0 is Sunday.
int DayOfWeek(int day, int month, int year);

// Days since 1970 of a date, and back.
int64_t DateToDays(int year, int month, int day);
DateTimeParts SecondsToParts(int64_t secondsSince1970);

// Blanked parts are the first of their kind: the beginning of the period. The empty text is the beginning of 1970,
// and one shorter than 20 characters has 0 everywhere.
DateTimeParts ParseDateTimeString(std::string_view text);
// 0 for what is no date and for dates before 1970.
int64_t ParseDateTimeToEpoch(std::string_view text);
// The length in seconds of the period that the text names.
int64_t GetDateBucketSeconds(std::string_view text);

// Negative times, and 2147483647, which stands for "no time yet", give the beginning of 1970.
ShortText<20> FormatLogDateTime(int64_t secondsSince1970);
ShortText<20> FormatLocalDateTime(int64_t secondsSince1970);
// "01:02:05"; the hours have as many digits as they need.
ShortText<26> FormatSecondsAsClock(int64_t seconds);

#pragma once

#include <cstdint>
#include <string_view>

#include "base/dates.h"
#include "base/sstring.h"

// What reading the dates of logs and reading their times have in common. Used by log_dates.cpp and log_times.cpp only.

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
int64_t ReadEpoch(std::string_view text);
// The first character of a TAI64N label marks the era, the next 15 count seconds, the rest are nanoseconds.
int64_t ReadTai64(std::string_view text);

/*
 * Converts between seconds since 1970 and texts like "2024-03-05 14:03:09", which is 1709647389.
 * Both directions count on the same fixed places: the year at 0, then two digits each at 5, 8, 11,
 * 14 and 17.
 */
#include "net/sql/sql_times.h"

#include <charconv>
#include <cstdio>

ShortText<20> FormatSQLTime(int64_t secondsSince1970) {
  const DateTimeParts parts = SecondsToParts(secondsSince1970);
  ShortText<20> result;
  // Must come first, as its closing zero lands on place 5, where the month goes.
  std::snprintf(result.text, sizeof result.text, "%04d-", parts.year);
  result.text[7] = '-';
  result.text[10] = ' ';
  result.text[13] = result.text[16] = ':';
  PutTwoDigits(result.text + 5, parts.month);
  PutTwoDigits(result.text + 8, parts.day);
  PutTwoDigits(result.text + 11, parts.hour);
  PutTwoDigits(result.text + 14, parts.minute);
  PutTwoDigits(result.text + 17, parts.second);
  return result;
}

std::string QuoteSQLTime(int64_t secondsSince1970) {
  return "{ts '" + std::string(FormatSQLTime(secondsSince1970)) + "'}";
}

int64_t ParseSQLTime(std::string_view text) {
  // Covers the empty text of a null, and a date without a time. Anything after the 19th character,
  // such as fractions of a second, is ignored.
  if (text.size() < 19) return 0;
  auto part = [&](size_t place, size_t length) {
    int number = 0;
    std::from_chars(text.data() + place, text.data() + place + length, number);
    return number;
  };
  return 86400 * DateToDays(part(0, 4), part(5, 2), part(8, 2)) + 3600 * part(11, 2) + 60 * part(14, 2) + part(17, 2);
}

#pragma once

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <string_view>
#include <system_error>
#include <type_traits>

#include "base/sstring.h"

// Not so "-", which stands for no value, nor the words that std::from_chars takes for numbers, such as "info".
inline bool BeginsWithNumber(std::string_view text) {
  for (char c : {'-', '+', '.', ','}) {
    if (text.starts_with(c)) text.remove_prefix(1);
  }
  return !text.empty() && IsDigit(text[0]);
}

// Whether it is nothing but some digits, as most numbers of a log.
inline bool ReadDigits(std::string_view text, int64_t& number) {
  constexpr size_t mostDigits = 18;
  if (text.empty() || text.size() > mostDigits) return false;
  number = 0;
  for (char c : text) {
    if (!IsDigit(c)) return false;
    number = number * 10 + (c - '0');
  }
  return true;
}

// std::from_chars, which takes longer for these, while most are whole.
inline std::from_chars_result ReadReal(const char* begin, const char* end, double& number) {
  int64_t whole = 0;
  const std::from_chars_result result = std::from_chars(begin, end, whole);
  if (result.ptr != end || result.ec != std::errc()) return std::from_chars(begin, end, number);
  number = static_cast<double>(whole);
  return result;
}

// The number in front of anything else, and 0 without one. "1:02:03" is a duration of 3723 seconds.
template <class Number>
Number ReadNumber(std::string_view text) {
  if (int64_t whole; ReadDigits(text, whole)) return static_cast<Number>(whole);
  if (!BeginsWithNumber(text)) return 0;
  if (text[0] == '+') text.remove_prefix(1);
  const char* end = text.data() + text.size();
  Number number = 0;
  const char* at;
  if constexpr (std::is_floating_point_v<Number>) {
    at = ReadReal(text.data(), end, number).ptr;
  } else {
    at = std::from_chars(text.data(), end, number).ptr;
  }
  if (at == end || *at != ':' || std::count(at, end, ':') != 2) return number;
  for (int i = 0; i < 2 && at < end && *at == ':'; i++) {
    Number part = 0;
    at = std::from_chars(at + 1, end, part).ptr;
    number = number * 60 + part;
  }
  return number;
}

#pragma once

#include <string>
#include <string_view>

// A text of the program: any bytes. New code writes std::string and takes std::string_view.
using sstring = std::string;

inline bool Contains(std::string_view text, std::string_view part) {
  return text.find(part) != text.npos;
}
inline bool Contains(std::string_view text, char c) {
  return text.find(c) != text.npos;
}

// Letters of ASCII alone; other bytes stay.
std::string ToUpperASCII(std::string_view text);
std::string ToLowerASCII(std::string_view text);
// Small and capital letters of ASCII are the same.
bool EqualsIgnoreCase(std::string_view a, std::string_view b);
constexpr bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}
bool IsAllDigits(std::string_view text);

// Without the blanks, tabs and line ends at one end. The result is a part of the text.
std::string_view TrimLeadingWhitespace(std::string_view text);
std::string_view TrimTrailingWhitespace(std::string_view text);

// Every `from` replaced by `to`; replaced text is not examined again.
std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);
// Undoes %XX; a % without two hexadecimal digits stays.
std::string UrlDecode(std::string_view text);
// The same, and \' becomes '.
std::string UnescapeQuotes(std::string_view text);

#pragma once

#include <string>
#include <string_view>

// Texts of the program, which may hold any bytes:
// - std::string owns its text. What a function returns so belongs to the caller.
// - std::string_view is somebody else's. A parameter is read during the call and not kept. A result lives as long as
//   the header of its function says, mostly as long as the object that was asked.
// - const char* ends at a NUL: for words that the program spells out, and for what the system wants so.
using sstring = std::string;  // an older name

// Where a text comes from decides what it may do. A template was written for the installation: in its files, in a
// script, or by the program itself. Where it is shown, its references ("$x") and embedded statements ("{= ... =}") give
// way to their values. All other text is data, such as lines of logs, requests, file names and replies of servers: it
// is shown as it stands, also the second and third time.
enum class TextKind : bool { Data, Template };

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
bool HasControlCharacter(std::string_view text);
// Whether the words, with a blank between each two, have this one.
bool HasWord(std::string_view words, std::string_view word);

// Without the blanks, tabs and line ends at one end. The result is a part of the text.
std::string_view TrimLeadingWhitespace(std::string_view text);
std::string_view TrimTrailingWhitespace(std::string_view text);
// Without the quotes of both kinds at each end, paired or not.
std::string_view StripQuotes(std::string_view text);

// Every `from` replaced by `to`; replaced text is not examined again.
std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);
// With "_" for each ":" and "/".
std::string MakeFileNameSafe(std::string_view text);
// Undoes %XX; a % without two hexadecimal digits stays.
std::string UrlDecode(std::string_view text);
// The same, and \' becomes '.
std::string UnescapeQuotes(std::string_view text);

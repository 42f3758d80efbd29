#include "base/sstring.h"

#include <strings.h>

#include <algorithm>

static constexpr std::string_view whitespace = " \r\n\t\v\f";
static constexpr std::string_view quotes = "\"'";

static int HexDigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

std::string ToUpperASCII(std::string_view text) {
  std::string changed(text);
  for (char& c : changed)
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  return changed;
}

std::string ToLowerASCII(std::string_view text) {
  std::string changed(text);
  for (char& c : changed)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  return changed;
}

bool EqualsIgnoreCase(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

bool IsAllDigits(std::string_view text) {
  return text.find_first_not_of("0123456789") == text.npos;
}

bool HasControlCharacter(std::string_view text) {
  return std::ranges::any_of(text, [](unsigned char c) { return c < ' ' || c == 127; });
}

bool HasWord(std::string_view words, std::string_view word) {
  while (!words.empty()) {
    const size_t end = std::min(words.find(' '), words.size());
    if (words.substr(0, end) == word) return true;
    words.remove_prefix(std::min(end + 1, words.size()));
  }
  return false;
}

std::string_view TrimLeadingWhitespace(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(whitespace), text.size()));
}

std::string_view TrimTrailingWhitespace(std::string_view text) {
  return text.substr(0, text.find_last_not_of(whitespace) + 1);
}

std::string_view StripQuotes(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(quotes), text.size()));
  return text.substr(0, text.find_last_not_of(quotes) + 1);
}

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to) {
  std::string result;
  size_t start = 0;
  if (!from.empty()) {
    for (size_t hit; (hit = text.find(from, start)) != text.npos; start = hit + from.size())
      result.append(text, start, hit - start).append(to);
  }
  return result.append(text, start);
}

std::string MakeFileNameSafe(std::string_view text) {
  return ReplaceAll(ReplaceAll(text, ":", "_"), "/", "_");
}

std::string UrlDecode(std::string_view text) {
  std::string decoded;
  decoded.reserve(text.size());
  for (size_t i = 0; i < text.size(); i++) {
    int high = text[i] == '%' && i + 2 < text.size() ? HexDigitValue(text[i + 1]) : -1;
    int low = high >= 0 ? HexDigitValue(text[i + 2]) : -1;
    decoded += low >= 0 ? static_cast<char>(high * 16 + low) : text[i];
    if (low >= 0) i += 2;
  }
  return decoded;
}

std::string UnescapeQuotes(std::string_view text) {
  return ReplaceAll(UrlDecode(text), "\\'", "'");
}

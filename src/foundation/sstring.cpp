/*
 * Searches, trims and rewrites texts that may end in NUL padding. Appending cuts that padding off
 * first, and the searches built on strchr, strstr and strrchr stop at a NUL, while trimming and
 * case changes work on the full length. The free functions at the end decode %XX and compare
 * without regard to case.
 */
#include "foundation/sstring.h"

#include <strings.h>

#include <algorithm>
#include <cstring>

#include "foundation/temp_strings.h"

namespace {

constexpr std::string_view whitespace = " \r\n\t\v\f";
constexpr std::string_view quotes = "\"'";

int HexDigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

}  // namespace

// Keeps exactly n bytes: the text up to its first NUL, then NULs. "abc" with n = 5 has a length of
// 5 and ends in two NULs.
sstring::sstring(const char* s, int64_t n) {
  text.assign(s, strnlen(s, n));
  text.resize(n);
}

// A value made with a count may end in NULs: they go first, so that what follows can be seen.
void sstring::DropPadding() {
  text.resize(strlen(text.c_str()));
}

sstring& sstring::operator+=(const sstring& s) {
  return *this += s.c_str();
}

sstring& sstring::operator+=(const char* s) {
  if (!text.empty() && text.back() == '\0') DropPadding();
  text += s;
  return *this;
}

sstring& sstring::operator+=(char c) {
  if (!text.empty() && text.back() == '\0') DropPadding();
  if (c != '\0') text += c;
  return *this;
}

int64_t sstring::find(char c, int64_t start) const {
  // strchr would find the terminator itself when asked for '\0'.
  if (c == '\0' || start >= length()) return -1;
  const char* hit = strchr(text.c_str() + start, c);
  return hit ? hit - text.c_str() : -1;
}

int64_t sstring::find(const char* s, int64_t start) const {
  // Here start may equal the length: an empty s is then found at the end.
  if (start > length()) return -1;
  const char* hit = strstr(text.c_str() + start, s);
  return hit ? hit - text.c_str() : -1;
}

int64_t sstring::RFind(const char* s, int64_t start) const {
  if (start < 0) return -1;
  size_t hit = view().rfind(s, start);
  return hit == std::string_view::npos ? -1 : static_cast<int64_t>(hit);
}

int64_t sstring::RFind(char c) const {
  const char* hit = c == '\0' ? nullptr : strrchr(text.c_str(), c);
  return hit ? hit - text.c_str() : -1;
}

sstring& sstring::ToUpperASCII() {
  for (char& c : text)
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  return *this;
}

sstring& sstring::ToLowerASCII() {
  for (char& c : text)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  return *this;
}

void sstring::TrimLeadingWhitespace() {
  text.erase(0, std::min(text.find_first_not_of(whitespace), text.size()));
}

void sstring::TrimTrailingWhitespace() {
  // For a text of whitespace alone, npos + 1 wraps to 0 and everything is erased.
  text.erase(text.find_last_not_of(whitespace) + 1);
}

void sstring::StripQuotes() {
  text.erase(0, std::min(text.find_first_not_of(quotes), text.size()));
  text.erase(text.find_last_not_of(quotes) + 1);
}

void sstring::EscapeDoubleQuotes() {
  for (size_t at = text.find('"'); at != std::string::npos; at = text.find('"', at + 3)) text.replace(at, 1, "%22");
}

void sstring::ReplaceAll(RunContext&, const char* from, const char* to) {
  text = ::ReplaceAll(view(), from, to);
}

void sstring::UnescapeQuotes(RunContext& ctx) {
  UrlDecodeInPlace(text.data());
  ReplaceAll(ctx, "\\'", "'");
}

// One buffer is enough because out never overtakes in: three characters become one. A text ending
// in "%" or "%4" is not read past its NUL, for HexDigitValue gives -1 there and && stops.
void UrlDecodeInPlace(char* buffer) {
  char* out = buffer;
  for (const char* in = buffer; *in != '\0';) {
    if (*in == '%' && HexDigitValue(in[1]) >= 0 && HexDigitValue(in[2]) >= 0) {
      *out++ = static_cast<char>(HexPairValue(in + 1));
      in += 3;
    } else {
      *out++ = *in++;
    }
  }
  *out = '\0';
}

// Both characters must be hexadecimal digits, since the -1 of others would be added in unnoticed.
// "2F" gives 2 * 16 + 15 = 47.
int HexPairValue(const char* p) {
  return HexDigitValue(p[0]) * 16 + HexDigitValue(p[1]);
}

bool EqualsIgnoreCase(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

#pragma once

#include <cstdint>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>

class RunContext;

// The program's string value: bytes with a length, copied deeply. Searches, comparisons and
// copies see the text up to its first NUL. Positions are 64-bit; -1 means "not found".
// Errors are thrown as an sstring that holds the finished message.
class sstring {
 public:
  sstring() = default;
  sstring(const char* s) : text(s) {}
  sstring(std::string_view s) : text(s) {}
  sstring(std::string s) : text(std::move(s)) {}
  // `length()` is n afterwards, also when s ends before that.
  sstring(const char* s, int64_t n);
  explicit sstring(char c) : text(1, c) {}
  sstring(const sstring& other) : text(other.text.c_str()) {}
  sstring(sstring&& other) noexcept = default;
  sstring& operator=(const sstring& other) = default;
  sstring& operator=(sstring&& other) noexcept = default;

  int64_t length() const { return static_cast<int64_t>(text.size()); }
  const char* c_str() const { return text.c_str(); }
  std::string_view view() const { return {text.c_str()}; }
  bool empty() const { return text.empty() || text[0] == '\0'; }

  sstring& operator+=(const sstring& s);
  sstring& operator+=(const char* s);
  sstring& operator+=(char c);

  char operator[](int64_t position) const { return text.c_str()[position]; }
  void SetCharAt(int64_t position, char c) { text[position] = c; }

  int64_t find(char c, int64_t start = 0) const;
  int64_t find(const char* s, int64_t start = 0) const;
  int64_t find(const sstring& s, int64_t start = 0) const { return find(s.c_str(), start); }
  int64_t RFind(const char* s, int64_t start) const;
  int64_t RFind(const char* s) const { return RFind(s, length()); }
  int64_t RFind(char c) const;
  bool Contains(char c) const { return find(c) != -1; }
  bool Contains(const char* s) const { return find(s) != -1; }
  bool Contains(const sstring& s) const { return find(s) != -1; }
  bool StartsWith(const char* prefix) const { return view().starts_with(prefix); }
  bool StartsWith(const sstring& prefix) const { return view().starts_with(prefix.view()); }
  bool StartsWith(char c) const { return text.c_str()[0] == c; }
  bool EndsWith(const char* suffix) const { return view().ends_with(suffix); }
  bool EndsWith(const sstring& suffix) const { return view().ends_with(suffix.view()); }
  bool EndsWith(char c) const { return view().ends_with(c); }

  sstring substr(int64_t start) const { return sstring(text.c_str() + start); }
  sstring substr(int64_t start, int64_t n) const { return sstring(text.c_str() + start, n); }

  sstring& ToUpperASCII();
  sstring& ToLowerASCII();
  void TrimLeadingWhitespace();
  void TrimTrailingWhitespace();
  // Removes every quote at each end, without pairing them.
  void StripQuotes();
  // Writes every double quote as %22.
  void EscapeDoubleQuotes();
  void ReplaceAll(RunContext& ctx, const char* from, const char* to);
  // Undoes %XX escapes and turns \' into '.
  void UnescapeQuotes(RunContext& ctx);

  friend bool operator==(const sstring& a, const sstring& b) { return a.view() == b.view(); }
  friend bool operator==(const sstring& a, const char* b) { return a.view().compare(b) == 0; }
  friend bool operator<(const sstring& a, const sstring& b) { return a.view() < b.view(); }
  friend sstring operator+(sstring a, const sstring& b) { return std::move(a += b); }
  friend sstring operator+(sstring a, const char* b) { return std::move(a += b); }
  friend sstring operator+(const char* a, const sstring& b) { return sstring(a) + b; }
  friend sstring operator+(sstring a, char c) { return std::move(a += c); }
  friend std::ostream& operator<<(std::ostream& out, const sstring& s) { return out << s.text.c_str(); }

 private:
  void DropPadding();

  std::string text;
};

// Small and capital letters of ASCII are the same.
bool EqualsIgnoreCase(std::string_view a, std::string_view b);
constexpr bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// Decodes %XX escapes where they stand; a % without two hexadecimal digits stays.
void UrlDecodeInPlace(char* buffer);
// The value of the two hexadecimal digits at p.
int HexPairValue(const char* p);

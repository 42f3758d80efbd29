#pragma once

#include <string_view>

class TextArena;

// The values in the rows of a table. A quote opens one only where the value begins: `27" Dell` has none. Inside, two
// quotes stand for one, and separators and line ends are part of the value.
struct QuotedValues {
  std::string_view separator;
  bool backslashEscapes;  // of a program that writes "27\" Dell"

  struct Value {
    std::string_view text;  // without the quotes, if they are some
    bool isQuoted;
    bool hasEscapes;  // Unescape makes quotes of them
    size_t next;      // where the next value begins
  };
  Value Read(std::string_view row, size_t from) const;
  std::string_view Unescape(std::string_view value, TextArena& texts) const;

  // Whether a value goes on behind this text, which begins with a row, or inside a value.
  bool GoOnBehind(std::string_view text, bool beginsInside) const;

 private:
  struct End {
    size_t quote;  // npos: it does not end here
    bool hasEscapes;
  };
  End FindEnd(std::string_view text, size_t from) const;
  bool Opens(std::string_view text, size_t quote) const;
  bool HasSeparator(std::string_view text, size_t at) const;
  size_t FindSeparator(std::string_view text, size_t from) const;
};

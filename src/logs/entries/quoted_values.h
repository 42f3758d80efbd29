#pragma once

#include <string_view>

class TextArena;

// Quotes in the rows of a table. One opens a value only where the value begins: `27" Dell` has none. Inside, two stand
// for one, and separators and line ends are part of the value.
struct QuotedValues {
  std::string_view separator;
  bool backslashEscapes;  // of a program that writes "27\" Dell"

  // The text of the value that begins at `from`, behind blanks and its quote; npos where it has none.
  size_t FindBegin(std::string_view text, size_t from) const;
  // The quote that closes a value whose text goes on at `from`; npos when it does not end here.
  size_t FindEnd(std::string_view text, size_t from) const;
  // Whether a value goes on behind this text, which begins with a row, or inside a value.
  bool GoOnBehind(std::string_view text, bool beginsInside) const;
  // How many values of the row go on behind the quote that should close them, or have escapes that mean nothing.
  int CountBrokenValues(std::string_view row) const;
  // What stands for quotes in a value becomes quotes.
  std::string_view Unescape(std::string_view value, TextArena& texts) const;

 private:
  bool Opens(std::string_view text, size_t quote) const;
};

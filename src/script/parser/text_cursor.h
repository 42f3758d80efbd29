#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "config/run_context.h"

// Names of variables, built-ins and subroutines are made of these; "." joins the names of a path.
inline bool IsNameCharacter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

// The place where the parser reads script text. Reading past the end gives NULs.
class TextCursor {
 public:
  TextCursor(std::string_view text, size_t position) : text(text), position(position) {}

  char operator[](size_t offset) const { return position + offset < text.size() ? text[position + offset] : '\0'; }
  char operator*() const { return (*this)[0]; }
  bool AtEnd() const { return position >= text.size(); }
  bool StartsWith(std::string_view expected) const { return text.substr(position).starts_with(expected); }
  // Passes the text if it stands here.
  bool Take(std::string_view expected);
  // Passes the text in quotes that begins here, and gives what it says: a backslash escapes the quote and itself, "\n"
  // and "\r" are line breaks, and any other backslash stands for itself. Passes nothing when the text never ends.
  std::optional<std::string> TakeQuotedText();
  void Advance(size_t n) { position = std::min(position + n, text.size()); }

  // Passes blanks and comments: "# ..." to the end of the line or to "=}", and "#* ... *#".
  void SkipWhitespace();

  // The line of the position, from 1.
  int Line();
  // Up to two lines before and after the position, with a mark below it.
  std::string Excerpt() const;

  std::string_view text;
  size_t position;

 private:
  void SkipComment();

  size_t countedTo = 0;  // line feeds before this position are counted in `line`
  int line = 1;
};

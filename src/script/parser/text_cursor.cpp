#include "script/parser/text_cursor.h"

#include <algorithm>

bool TextCursor::Take(std::string_view expected) {
  if (!StartsWith(expected)) return false;
  position += expected.size();
  return true;
}

std::optional<std::string> TextCursor::TakeQuotedText() {
  const char quote = **this;
  std::string said;
  for (size_t i = position + 1; i < text.size(); i++) {
    if (text[i] == quote) {
      position = i + 1;
      return said;
    }
    const char next = i + 1 < text.size() ? text[i + 1] : '\0';
    if (text[i] == '\\' && (next == quote || next == '\\' || next == 'n' || next == 'r')) {
      said += next == 'n' ? '\n' : next == 'r' ? '\r' : next;
      i++;
    } else {
      said += text[i];
    }
  }
  return {};
}

void TextCursor::SkipWhitespace() {
  for (;; ++position) {
    while (**this == '#') SkipComment();
    char c = **this;
    if (c != ' ' && (c < '\t' || c > '\r')) return;
  }
}

void TextCursor::SkipComment() {
  if ((*this)[1] == '*') {
    size_t end = text.find("*#", position + 1);
    position = end == text.npos ? text.size() : end + 2;
    return;
  }
  while (!AtEnd() && **this != '\n' && **this != '\r' && !StartsWith("=}")) ++position;
}

int TextCursor::Line() {
  if (position > countedTo) {
    line += static_cast<int>(std::count(text.begin() + countedTo, text.begin() + position, '\n'));
    countedTo = position;
  }
  return line;
}

std::string TextCursor::Excerpt() const {
  size_t start = position;
  for (int breaks = 0; start > 0 && (text[start - 1] != '\n' || ++breaks < 3);) --start;
  size_t lineStart = position;
  while (lineStart > 0 && text[lineStart - 1] != '\n') --lineStart;
  size_t lineEnd = std::min(text.find('\n', position), text.size());
  size_t end = lineEnd;
  for (int lines = 0; lines < 2 && end < text.size(); ++lines) end = std::min(text.find('\n', end + 1), text.size());

  std::string excerpt(text.substr(start, lineEnd - start));
  excerpt += '\n';
  for (char c : text.substr(lineStart, position - lineStart)) excerpt += c == '\t' ? '\t' : ' ';
  excerpt += '^';
  excerpt += text.substr(lineEnd, end - lineEnd);
  return excerpt;
}

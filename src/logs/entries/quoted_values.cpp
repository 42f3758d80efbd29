#include "logs/entries/quoted_values.h"

#include <algorithm>

#include "base/sstring.h"
#include "logs/entries/text_arena.h"

size_t QuotedValues::FindBegin(std::string_view text, size_t from) const {
  while (from < text.size() && text[from] == ' ' && separator != " ") from++;
  return from < text.size() && text[from] == '"' ? from + 1 : text.npos;
}

bool QuotedValues::Opens(std::string_view text, size_t quote) const {
  text = text.substr(0, quote);
  while (text.ends_with(' ') && !text.ends_with(separator)) text.remove_suffix(1);
  return text.empty() || text.ends_with(separator);
}

size_t QuotedValues::FindEnd(std::string_view text, size_t from) const {
  // An even number of backslashes stands for backslashes.
  const auto isEscaped = [&](size_t quote) {
    size_t backslash = quote;
    while (backslash > from && text[backslash - 1] == '\\') backslash--;
    return (quote - backslash) % 2 == 1;
  };
  size_t quote = text.find('"', from);
  while (quote != text.npos) {
    if (backslashEscapes && isEscaped(quote)) {
      quote = text.find('"', quote + 1);
    } else if (quote + 1 < text.size() && text[quote + 1] == '"') {
      quote = text.find('"', quote + 2);
    } else {
      break;
    }
  }
  return quote;
}

bool QuotedValues::GoOnBehind(std::string_view text, bool beginsInside) const {
  bool isInside = beginsInside;
  for (size_t at = 0;; at++) {
    at = isInside ? FindEnd(text, at) : text.find('"', at);
    if (at == text.npos) return isInside;
    isInside = !isInside && Opens(text, at);
  }
}

int QuotedValues::CountBrokenValues(std::string_view row) const {
  int count = 0;
  for (size_t at = 0; at < row.size();) {
    const size_t inside = FindBegin(row, at);
    const size_t closing = inside == row.npos ? at : std::min(FindEnd(row, inside), row.size());
    const size_t end = std::min(row.find(separator, closing), row.size());
    if (inside != row.npos) {
      count += row.find_first_not_of(' ', closing + 1) < end;
    } else {
      count += !backslashEscapes && row.substr(at, end - at).find("\\\"") != row.npos;
    }
    at = end + separator.size();
  }
  return count;
}

std::string_view QuotedValues::Unescape(std::string_view value, TextArena& texts) const {
  const std::string_view escapes = backslashEscapes ? "\"\\" : "\"";
  if (value.find_first_of(escapes) == value.npos) return value;
  char* place = texts.Take(value.size());
  size_t size = 0;
  for (size_t i = 0; i < value.size(); i++) {
    const bool isEscape = Contains(escapes, value[i]) && i + 1 < value.size() && Contains(escapes, value[i + 1]);
    if (isEscape) i++;
    place[size++] = value[i];
  }
  return {place, size};
}

/*
 * Splits table rows into values that may stand in quotes, and tells whether a text stops inside
 * such a value. Read returns one value and the position for the next call; its text is a view into
 * the row with escapes still in it, which Unescape resolves into a TextArena when hasEscapes is
 * set. GoOnBehind follows only the quotes, using the same FindEnd as Read. The separator must not
 * be empty.
 */
#include "logs/entries/quoted_values.h"

#include <algorithm>

#include "base/sstring.h"
#include "logs/entries/text_arena.h"

// Called for every value of every row: most separators are one character.
inline bool QuotedValues::HasSeparator(std::string_view text, size_t at) const {
  return at < text.size() && text[at] == separator[0] &&
         (separator.size() == 1 || text.substr(at).starts_with(separator));
}

// Or the end.
inline size_t QuotedValues::FindSeparator(std::string_view text, size_t from) const {
  if (HasSeparator(text, from)) return from;
  return std::min(separator.size() == 1 ? text.find(separator[0], from) : text.find(separator, from), text.size());
}

// The quote that closes a value whose text goes on at `from`.
QuotedValues::End QuotedValues::FindEnd(std::string_view text, size_t from) const {
  // An even number of backslashes stands for backslashes.
  const auto isEscaped = [&](size_t quote) {
    size_t backslash = quote;
    while (backslash > from && text[backslash - 1] == '\\') backslash--;
    // An odd number escapes the quote: one backslash before it does, while two are an escaped
    // backslash and the quote closes.
    return (quote - backslash) % 2 == 1;
  };
  // With backslash escapes the flag is set from the start, without checking whether the value has
  // any.
  End end{text.find('"', from), backslashEscapes};
  while (end.quote != text.npos) {
    if (backslashEscapes && isEscaped(end.quote)) {
      end.quote = text.find('"', end.quote + 1);
    } else if (end.quote + 1 < text.size() && text[end.quote + 1] == '"') {
      // Two quotes stand for one, so the search goes on behind both.
      end = {text.find('"', end.quote + 2), true};
    } else {
      break;
    }
  }
  return end;
}

QuotedValues::Value QuotedValues::Read(std::string_view row, size_t from) const {
  size_t first = from;
  while (first < row.size() && row[first] == ' ' && separator != " ") first++;
  const bool hasQuote = first < row.size() && row[first] == '"';
  const End end = hasQuote ? FindEnd(row, first + 1) : End{from, backslashEscapes};
  const size_t closing = std::min(end.quote, row.size());
  const size_t next = FindSeparator(row, hasQuote ? std::min(closing + 1, row.size()) : from);
  // Clipped to the row, so the last value gives the row's size as the next position.
  const size_t behind = std::min(next + separator.size(), row.size());
  // With text behind it, the quote has closed nothing.
  if (hasQuote && row.find_first_not_of(' ', closing + 1) >= next) {
    return {row.substr(first + 1, closing - first - 1), true, end.hasEscapes, behind};
  }
  // The text starts at `from`, so leading blanks and the quotes stay. In `"27" Dell,5` the quote
  // closes at 3, but "D" at 5 comes before the separator at 9: the value is `"27" Dell` and the
  // next begins at 10.
  return {row.substr(from, next - from), false, backslashEscapes, behind};
}

std::string_view QuotedValues::Unescape(std::string_view value, TextArena& texts) const {
  const std::string_view escapes = backslashEscapes ? "\"\\" : "\"";
  // The result is never longer than the value. It lives in the arena and ends with its Clear.
  char* place = texts.Take(value.size());
  size_t size = 0;
  for (size_t i = 0; i < value.size(); i++) {
    // An escape needs a second such character behind it, so the backslash in "C:\new" stays.
    const bool isEscape = Contains(escapes, value[i]) && i + 1 < value.size() && Contains(escapes, value[i + 1]);
    if (isEscape) i++;
    place[size++] = value[i];
  }
  return {place, size};
}

bool QuotedValues::Opens(std::string_view text, size_t quote) const {
  text = text.substr(0, quote);
  while (text.ends_with(' ') && !text.ends_with(separator)) text.remove_suffix(1);
  // In `1,"two` the quote follows a separator and opens a value; in `1,27" Dell` it does not.
  return text.empty() || text.ends_with(separator);
}

bool QuotedValues::GoOnBehind(std::string_view text, bool beginsInside) const {
  size_t at = 0;
  for (bool isInside = beginsInside;;) {
    const size_t quote = isInside ? FindEnd(text, at).quote : text.find('"', at);
    // No quote is left to change the state, so the current one is the answer.
    if (quote == text.npos) return isInside;
    at = quote + 1;
    if (!isInside) {
      isInside = Opens(text, quote);
    } else if (const size_t next = at + separator.size();
               HasSeparator(text, at) && next < text.size() && text[next] == '"') {
      at = next + 1;  // in many tables all values have quotes
    } else {
      isInside = false;
    }
  }
}

/*
 * Turns an item into a line of number, equals sign and text, and back, with line ends escaped so
 * that an item stays on one line.
 */
#include "database/moving/item_text.h"

#include <charconv>
#include <utility>

namespace {

constexpr std::pair<char, std::string_view> escapes[] = {{'\n', "%0A"}, {'\r', "%0D"}, {'%', "%25"}};

void AppendEscaped(std::string& lines, char c) {
  for (const auto& [character, escape] : escapes) {
    if (c == character) {
      lines += escape;
      return;
    }
  }
  lines += c;
}

}  // namespace

bool AppendItemLine(std::string& lines, uint32_t itemnum, std::string_view text) {
  lines += std::to_string(itemnum);
  lines += '=';
  // Only line ends cause escaping: item 7 with "5%" and a line feed becomes "7=5%25%0A", but "5%"
  // alone becomes "7=5%" and gives false.
  const bool hasLineEnds = text.find_first_of("\n\r") != text.npos;
  if (hasLineEnds) {
    for (char c : text) AppendEscaped(lines, c);
  } else {
    lines += text;
  }
  lines += '\n';
  return hasLineEnds;
}

std::string RestoreItemText(std::string_view changed) {
  std::string text;
  while (!changed.empty()) {
    size_t length = 1;
    char c = changed[0];
    for (const auto& [character, escape] : escapes) {
      if (!changed.starts_with(escape)) continue;
      c = character;
      length = escape.size();
    }
    text += c;
    // Goes past the whole escape, so "%250A" gives "%0A" and not a line end.
    changed.remove_prefix(length);
  }
  return text;
}

bool SplitItemLine(std::string_view line, uint32_t& itemnum, std::string_view& text) {
  const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), itemnum);
  // A number too large for 32 bits fails as well. Only the first "=" splits, so "12=a=b" gives 12
  // and "a=b".
  if (error != std::errc() || end == line.data() + line.size() || *end != '=') return false;
  text = {end + 1, line.data() + line.size()};
  return true;
}

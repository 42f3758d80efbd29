#include "base/split_string.h"

#include <algorithm>

std::vector<sstring> SplitString(std::string_view text, std::string_view divider) {
  std::vector<sstring> pieces;
  while (!divider.empty()) {
    size_t end = text.find(divider);
    if (end == text.npos) break;
    pieces.emplace_back(text.substr(0, end));
    text.remove_prefix(end + divider.size());
  }
  pieces.emplace_back(text);
  return pieces;
}

std::vector<std::string> SplitWords(std::string_view text) {
  constexpr std::string_view blanks = " \t\r\n";
  std::vector<std::string> words;
  while (true) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    if (text.empty()) return words;
    words.emplace_back(text.substr(0, text.find_first_of(blanks)));
    text.remove_prefix(words.back().size());
  }
}

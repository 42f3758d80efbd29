#include "base/split_string.h"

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

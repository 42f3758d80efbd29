#pragma once

#include <bitset>
#include <cstdint>
#include <string_view>
#include <vector>

#include "base/regexp.h"

// The regular expression of a log format. Most are a plain row of pieces, such as
// ^([^ ]+) - \[([^]]+)\] "([^"]*)": those are matched in one pass over the line, each piece taking as much
// as it can. Where that leads nowhere, and for other expressions, the general matcher decides by the same rule.
class LinePattern {
 public:
  LinePattern() = default;  // no expression: matches nothing
  // Raises when the text is no regular expression.
  LinePattern(std::string_view expression);

  const std::string& Text() const { return general.Pattern(); }
  // Fills in the groups, the first one at 0; one that took no part has a null pointer. They lie in the line.
  bool Match(std::string_view line, std::vector<std::string_view>& groups) const;

 private:
  enum class Kind : uint8_t { Character, AnyBut, Class, GroupStart, GroupEnd, End };
  struct Piece {
    Kind kind;
    char character = 0;   // the one that Character takes and AnyBut leaves
    uint16_t number = 0;  // of the class or the group
    uint32_t minimum = 1;
    uint32_t maximum = 1;
  };
  using CharacterClass = std::bitset<256>;
  class Reader;

  bool MatchPieces(std::string_view line, std::vector<std::string_view>& groups) const;
  const char* Repeat(const Piece& piece, const char* from, const char* end) const;

  Regexp general;
  mutable RegexpMatch match;  // kept, since it allocates
  std::vector<Piece> pieces;  // empty when the expression is not a plain row
  std::vector<CharacterClass> classes;
  size_t groupCount = 0;
};

/*
 * Matches a log line in two ways. The constructor compiles the text for the general matcher and
 * has Reader translate it into a flat list of pieces; if Reader refuses, the list is emptied and
 * the general matcher works alone. Otherwise MatchPieces walks the list once from the start of the
 * line and does not go back. Its success is final, its failure is not: Match then asks the general
 * matcher.
 */
#include "logs/entries/line_pattern.h"

#include <algorithm>
#include <cstring>
#include <limits>

constexpr uint32_t unlimited = std::numeric_limits<uint32_t>::max();

// Turns an expression into pieces. Whatever is not a plain row (alternatives, repeated groups, named classes,
// escapes with a meaning) makes Read return false.
class LinePattern::Reader {
 public:
  Reader(std::string_view text, LinePattern& pattern) : text(text), pattern(pattern) {}

  // The expression has to begin with ^, because MatchPieces tries no other place than the start of
  // the line. A group that is still open at the end refuses it, too.
  bool Read() {
    if (!Skip('^')) return false;
    while (at < text.size()) {
      if (!ReadPiece()) return false;
    }
    return open.empty();
  }

 private:
  bool Skip(char c) {
    if (at == text.size() || text[at] != c) return false;
    at++;
    return true;
  }

  bool ReadPiece() {
    char c = text[at++];
    switch (c) {
      case '(':
        // Groups are numbered by their opening parentheses, so that nested ones get the places
        // that the general matcher gives them. A "(?" is refused one step later, when the ? comes
        // up as a piece of its own.
        open.push_back(static_cast<uint16_t>(pattern.groupCount++));
        pattern.pieces.push_back({Kind::GroupStart, 0, open.back()});
        return true;
      case ')':
        if (open.empty() || (at < text.size() && std::strchr("*+?{", text[at]))) return false;
        pattern.pieces.push_back({Kind::GroupEnd, 0, open.back()});
        open.pop_back();
        return true;
      case '$':
        pattern.pieces.push_back({Kind::End});
        return at == text.size();
      case '[':
        return ReadClass() && ReadRepeat();
      case '.':
        AddClass(CharacterClass().set());
        return ReadRepeat();
      case '\\':
        // A letter or digit after the backslash can stand for a class or a back reference, and the
        // four signs have a meaning in some dialects. What remains, such as \[ or \., is the
        // character itself.
        if (at == text.size() || std::isalnum(static_cast<unsigned char>(text[at])) || std::strchr("<>`'", text[at])) {
          return false;
        }
        pattern.pieces.push_back({Kind::Character, text[at++]});
        return ReadRepeat();
      case '|':
      case '^':
      case '*':
      case '+':
      case '?':
      case '{':
        return false;
      default:
        pattern.pieces.push_back({Kind::Character, c});
        return ReadRepeat();
    }
  }

  bool ReadClass() {
    bool negated = Skip('^');
    CharacterClass set;
    bool first = true;
    // A ] in first place belongs to the set: [^]] takes everything but ].
    for (; at < text.size() && (first || text[at] != ']'); first = false) {
      if (text[at] == '[' || text[at] == '\\') return false;
      auto from = static_cast<unsigned char>(text[at++]);
      auto to = from;
      if (at + 1 < text.size() && text[at] == '-' && text[at + 1] != ']') {
        to = static_cast<unsigned char>(text[at + 1]);
        if (to == '[' || to == '\\' || to < from) return false;
        at += 2;
      }
      // The counter is wider than a byte: with 255 as the last value, an unsigned char would wrap
      // to 0 and the loop would not end.
      for (unsigned c = from; c <= to; c++) set.set(c);
    }
    if (!Skip(']')) return false;
    // With a single excluded character, as in [^ ], Repeat can use memchr instead of testing byte
    // after byte.
    if (negated && set.count() == 1) {
      size_t excluded = 0;
      while (!set.test(excluded)) excluded++;
      pattern.pieces.push_back({Kind::AnyBut, static_cast<char>(excluded)});
    } else {
      AddClass(negated ? ~set : set);
    }
    return true;
  }

  void AddClass(const CharacterClass& set) {
    pattern.pieces.push_back({Kind::Class, 0, static_cast<uint16_t>(pattern.classes.size())});
    pattern.classes.push_back(set);
  }

  bool ReadRepeat() {
    // Changes the piece that the caller has just added, so nothing may be added in between. Its
    // defaults of 1 and 1 hold where a sign leaves them: + keeps the minimum, ? the maximum.
    Piece& piece = pattern.pieces.back();
    if (Skip('*')) {
      piece.minimum = 0;
      piece.maximum = unlimited;
    } else if (Skip('+')) {
      piece.maximum = unlimited;
    } else if (Skip('?')) {
      piece.minimum = 0;
    }
    return at == text.size() || !std::strchr("*+?{", text[at]);
  }

  std::string_view text;
  size_t at = 0;
  LinePattern& pattern;
  std::vector<uint16_t> open;  // the groups around the place
};

LinePattern::LinePattern(std::string_view expression) : general(CompileRegexp(expression)) {
  if (!Reader(expression, *this).Read()) pieces.clear();
}

bool LinePattern::Match(std::string_view line, std::vector<std::string_view>& groups) const {
  // A failure may only mean that a piece took too much. For ^(.*)-b and the line "a-b", .* takes
  // all three characters and nothing is left for the -; the general matcher then finds "a".
  if (!pieces.empty() && MatchPieces(line, groups)) return true;
  if (!general.Search(line, match)) return false;
  // Count includes the whole match at 0, which is left out here, so group 1 of the matcher lands
  // at 0.
  groups.resize(match.Count() - 1);
  for (size_t i = 0; i < groups.size(); i++) {
    groups[i] = match.Start(i + 1) < 0 ? std::string_view() : match[i + 1];
  }
  return true;
}

bool LinePattern::MatchPieces(std::string_view line, std::vector<std::string_view>& groups) const {
  groups.resize(groupCount);
  const char* at = line.data();
  const char* end = at + line.size();
  for (const Piece& piece : pieces) {
    switch (piece.kind) {
      case Kind::GroupStart:
        groups[piece.number] = {at, 0};
        break;
      case Kind::GroupEnd: {
        // GroupStart left the start here with length 0. For ^([^ ]+) and "ab c", the start is 0
        // and the place now 2, which gives "ab".
        const char* start = groups[piece.number].data();
        groups[piece.number] = {start, static_cast<size_t>(at - start)};
        break;
      }
      case Kind::End:
        if (at != end) return false;
        break;
      default:
        at = Repeat(piece, at, end);
        if (!at) return false;
    }
  }
  return true;
}

// The end of the longest run of characters that the piece takes, or null when the run is too short.
const char* LinePattern::Repeat(const Piece& piece, const char* from, const char* end) const {
  // Lengths are compared before anything is added, so that no pointer beyond the end of the line
  // is formed.
  const char* limit = static_cast<size_t>(end - from) > piece.maximum ? from + piece.maximum : end;
  const char* at = from;
  if (piece.kind == Kind::Character) {
    while (at < limit && *at == piece.character) at++;
  } else if (piece.kind == Kind::AnyBut) {
    const void* stop = std::memchr(from, piece.character, static_cast<size_t>(limit - from));
    at = stop ? static_cast<const char*>(stop) : limit;
  } else {
    const CharacterClass& set = classes[piece.number];
    while (at < limit && set[static_cast<unsigned char>(*at)]) at++;
  }
  // With a minimum of 0 an empty run returns its own start, not null, and the match goes on from
  // there.
  return static_cast<size_t>(at - from) >= piece.minimum ? at : nullptr;
}

/*
 * Splits .cfg text into words, and writes names and values so that the same reader gets them back.
 * Next skips blanks and comments and hands out a word as a view into the text where it can;
 * ReadInPieces builds the others in `assembled`. Both leave `position` behind the word, where the
 * following call goes on. Escapes counted on the way let GetTextKind recognise what
 * AppendQuotedValue wrote as data.
 */
#include "base/cfg_tokenizer.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/errors.h"

namespace {

enum CharacterClass : uint8_t { Ordinary, Blank, Special };

constexpr std::array<CharacterClass, 256> characterClasses = [] {
  // Value-initialised, so characters not set below are Ordinary, which is 0.
  std::array<CharacterClass, 256> classes{};
  for (unsigned char c : {' ', '\t', '\n', '\r'}) classes[c] = Blank;
  for (unsigned char c : {'"', '\'', '`', '\\', '#'}) classes[c] = Special;
  return classes;
}();

CharacterClass ClassOf(char c) {
  // char may be signed; without the cast, bytes from 0x80 would give a negative index.
  return characterClasses[static_cast<unsigned char>(c)];
}

bool IsSpecialAt(std::string_view text, size_t position) {
  return text[position] == '$' || text.substr(position, 2) == "{=";
}

char Unescape(char c) {
  switch (c) {
    case 'n':
      return '\n';
    case 'r':
      return '\r';
    case 't':
      return '\t';
    default:
      return c;
  }
}

}  // namespace

bool CfgTokenizer::Next() {
  const size_t endOfLast = position;
  SkipToToken();
  textBefore = text.substr(endOfLast, position - endOfLast);
  if (position == text.size()) return false;

  // Nearly every word stands in the text as it is.
  escapedSpecials = 0;
  size_t start = position;
  char first = text[start];
  if (first == '"' || first == '\'' || first == '`') {
    size_t end = start + 1;
    while (end < text.size() && text[end] != first && text[end] != '\\') ++end;
    // The closing quote came before any backslash, so the word can be a view. It ends here even if
    // letters follow: "a"b is two words. Otherwise ReadInPieces starts over at the opening quote.
    if (end < text.size() && text[end] == first) {
      token = text.substr(start + 1, end - start - 1);
      plain = false;
      position = end + 1;
    } else {
      ReadInPieces(start);
    }
  } else {
    while (position < text.size() && ClassOf(text[position]) == Ordinary) ++position;
    token = text.substr(start, position - start);
    plain = true;
    // A quote or a backslash continues the word: ab"c d" is read as the one word abc d. A "#" ends
    // it, and the second reading gives the same word.
    if (position < text.size() && ClassOf(text[position]) == Special) ReadInPieces(start);
  }
  if (debugStream) *debugStream << "[KORVANE_CONFIG_PARSING_DEBUG]: token: " << token << std::endl;
  return true;
}

TextKind CfgTokenizer::GetTextKind() const {
  if (escapedSpecials == 0) return TextKind::Template;
  size_t specials = 0;
  // The token has lost its backslashes, so this counts the escaped and the bare ones together. \$a
  // \$b gives 2 of 2 and is data; \$a $b gives 2 against 1 and is a template.
  for (size_t i = 0; i < token.size(); i++) specials += IsSpecialAt(token, i);
  return specials == escapedSpecials ? TextKind::Data : TextKind::Template;
}

size_t CfgTokenizer::Line() const {
  // Counts from the start of the text at each call.
  return 1 + std::count(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(position), '\n');
}

// The character behind the backslash at the position.
void CfgTokenizer::AddEscaped() {
  // Moves onto the escaped character, which the loop of the caller then steps over. The callers
  // make sure that there is one.
  if (IsSpecialAt(text, ++position)) escapedSpecials++;
  assembled += Unescape(text[position]);
}

void CfgTokenizer::SkipToToken() {
  for (; position < text.size(); ++position) {
    if (text[position] == '#') {
      // Without a line end, the last character is taken, and the step of the loop then reaches the
      // end of the text.
      position = std::min(text.find_first_of("\r\n", position), text.size() - 1);
    } else if (ClassOf(text[position]) != Blank) {
      return;
    }
  }
}

// A word with escapes, with a quotation behind other characters or with a comment behind it.
void CfgTokenizer::ReadInPieces(size_t start) {
  assembled.clear();
  plain = true;
  for (position = start; position < text.size(); ++position) {
    char c = text[position];
    // A backslash that ends the text escapes nothing and is kept as a character.
    if (c == '\\' && position + 1 < text.size()) {
      AddEscaped();
      plain = false;
    } else if (c == '"' || c == '\'' || c == '`') {
      // Leaves `position` behind the closing quote; the break avoids another step.
      ReadQuotedPart(c);
      break;
    } else if (c == '#' || ClassOf(c) == Blank) {
      break;
    } else {
      assembled += c;
    }
  }
  token = assembled;
}

void CfgTokenizer::ReadQuotedPart(char quote) {
  size_t opened = position;
  plain = false;
  for (++position; position < text.size(); ++position) {
    char c = text[position];
    if (c == quote) {
      ++position;
      return;
    }
    if (c == '\\' && position + 1 < text.size()) {
      AddEscaped();
    } else {
      assembled += c;
    }
  }
  // Back to the opening quote, so that Line names the line where the quotation begins and not the
  // end of the text.
  position = opened;
  throw Error("$lang_messages.ERROR_UNTERMINATED_QUOTE", {sourceName, std::to_string(Line())});
}

// Names are written bare unless the reader would take them for something else.
bool NeedsCfgQuotes(std::string_view name) {
  return name.find_first_of(" \t\r\n\"'`\\#.") != name.npos || name == "{" || name == "}" || name == "=" ||
         name == ";" || name == "value" || name == "inherit";
}

void AppendCfgName(std::string& text, std::string_view name) {
  // The cast to void gives both branches the same type.
  NeedsCfgQuotes(name) ? AppendQuotedValue(text, name) : void(text += name);
}

void AppendQuotedValue(std::string& text, std::string_view value, TextKind kind) {
  text += '"';
  // In data "$" and "{" need a look too; a template keeps them as they are.
  const char* specials = kind == TextKind::Data ? "\\\n\"${" : "\\\n\"";
  for (;;) {
    size_t special = value.find_first_of(specials);
    text += value.substr(0, special);
    if (special == value.npos) break;
    value.remove_prefix(special);
    // A "{" gets a backslash just before "=": the data a{b{=$ is written as a{b\{=\$ between the
    // quotes.
    if (value[0] != '{' || value.starts_with("{=")) text += '\\';
    text += value[0] == '\n' ? 'n' : value[0];
    value.remove_prefix(1);
  }
  text += '"';
}

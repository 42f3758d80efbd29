#pragma once

#include <algorithm>
#include <ostream>
#include <string>
#include <string_view>

#include "base/sstring.h"

// Splits .cfg text into words. White space separates them, "#" starts a comment that ends with its line, and
// quotes ("...", '...' or `...`) enclose text in which only the backslash is special: \n, \r and \t are control
// characters, any other character after a backslash stands for itself.
class CfgTokenizer {
 public:
  // The text must outlive the tokenizer. `sourceName` appears in messages. Each word is also shown in `debugStream`, if
  // there is one.
  CfgTokenizer(std::string_view text, const std::string& sourceName, std::ostream* debugStream = nullptr)
      : text(text), sourceName(sourceName), debugStream(debugStream) {}

  // Reads the next word; false at the end of the text.
  bool Next();
  // The word, until the next call of Next.
  std::string_view Token() const { return token; }
  // The same for a message: at most the rest of its line.
  std::string_view ShownToken() const { return Token().substr(0, std::min<size_t>(Token().find('\n'), 80)); }
  // The line where it ends, from 1.
  size_t Line() const;
  // Whether it is this piece of syntax. Quoted or escaped it is ordinary text.
  bool Is(std::string_view syntax) const { return plain && token == syntax; }
  bool IsPlain() const { return plain; }
  // The blanks and comments between this word and the one before it; at the end those behind the last word.
  std::string_view TextBefore() const { return textBefore; }
  // Data, when there is a backslash in front of every "$" and "{=" in it.
  TextKind GetTextKind() const;

 private:
  void SkipToToken();
  void ReadQuotedPart(char quote);
  void ReadInPieces(size_t start);
  void AddEscaped();

  std::string_view text;
  const std::string& sourceName;
  std::ostream* debugStream;
  size_t position = 0;
  std::string_view token;
  std::string_view textBefore;
  bool plain = false;
  size_t escapedSpecials = 0;  // "$" and "{" behind a backslash
  std::string assembled;       // holds a token that does not stand in the text as it is
};

// Whether a name must stand in quotes to be read back.
bool NeedsCfgQuotes(std::string_view name);
// Append a name or a value so that it is read back as it is. In data "$" and "{=" get a backslash, by which the reader
// knows them.
void AppendCfgName(std::string& text, std::string_view name);
void AppendQuotedValue(std::string& text, std::string_view value, TextKind kind = TextKind::Data);

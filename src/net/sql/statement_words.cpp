#include "net/sql/statement_words.h"

#include <algorithm>
#include <cctype>

#include "base/errors.h"

namespace {

class StatementSplitter {
 public:
  StatementSplitter(SQLServerType server, std::string_view statement) : server(server), rest(statement) {}

  std::vector<StatementWord> Split() {
    while (!rest.empty()) {
      if (isspace(static_cast<unsigned char>(rest[0]))) {
        rest.remove_prefix(1);
      } else if (!SkipComment()) {
        AddWord();
      }
    }
    words.emplace_back();
    return std::move(words);
  }

 private:
  bool IsMySQL() const { return server == SQLServerType::MySQL; }

  bool Skip(std::string_view text) {
    if (!rest.starts_with(text)) return false;
    rest.remove_prefix(text.size());
    return true;
  }

  bool IsAtLineComment() const {
    if (!IsMySQL()) return rest.starts_with("--");
    const bool hasBlank = rest.size() < 3 || static_cast<unsigned char>(rest[2]) <= ' ';
    return rest[0] == '#' || (rest.starts_with("--") && hasBlank);
  }

  bool SkipComment() {
    if (IsAtLineComment()) {
      if (isInVersionComment) RaiseUnclear();
      rest.remove_prefix(std::min(rest.find('\n'), rest.size()));
      return true;
    }
    if (isInVersionComment && Skip("*/")) {
      isInVersionComment = false;
      return true;
    }
    if (IsMySQL() && (Skip("/*!") || Skip("/*M!"))) {
      isInVersionComment = true;
      while (!rest.empty() && IsDigit(rest[0])) rest.remove_prefix(1);
      return true;
    }
    if (!Skip("/*")) return false;
    for (int depth = 1; depth > 0 && !rest.empty();) {
      if (Skip("*/")) {
        depth--;
      } else if (server == SQLServerType::MSSQL && Skip("/*")) {
        depth++;
      } else {
        rest.remove_prefix(1);
      }
    }
    return true;
  }

  StatementWord::Kind GetKindOfQuoted(char quote) const {
    if (quote == '\'') return StatementWord::Text;
    return quote == '"' && IsMySQL() ? StatementWord::TextOrName : StatementWord::QuotedName;
  }

  char GetClosingQuote() const {
    if (rest[0] == '\'' || rest[0] == '"' || (IsMySQL() && rest[0] == '`')) return rest[0];
    return server == SQLServerType::MSSQL && rest[0] == '[' ? ']' : '\0';
  }

  void AddWord() {
    if (const char quote = GetClosingQuote()) return AddQuoted(quote);
    const size_t length = GetWordLength();
    Add(length > 0 ? StatementWord::Word : StatementWord::Sign,
        ToLowerASCII(rest.substr(0, std::max<size_t>(length, 1))));
    rest.remove_prefix(std::max<size_t>(length, 1));
  }

  // Other servers than MySQL know "1delete" for two words.
  size_t GetWordLength() const {
    const bool isNumber = !IsMySQL() && IsDigit(rest[0]);
    auto belongsToWord = [&](char c) {
      if (isNumber) return IsDigit(c);
      return isalnum(static_cast<unsigned char>(c)) || static_cast<unsigned char>(c) >= 0x80 ||
             std::string_view("_$@#").find(c) != std::string_view::npos;
    };
    return std::ranges::find_if_not(rest, belongsToWord) - rest.begin();
  }

  void AddQuoted(char quote) {
    const bool hasBackslashes = IsMySQL() && quote != '`';
    std::string text;
    for (rest.remove_prefix(1); !rest.empty(); rest.remove_prefix(1)) {
      if (hasBackslashes && rest[0] == '\\' && rest.size() > 1) {
        rest.remove_prefix(1);
      } else if (rest[0] == quote) {
        rest.remove_prefix(1);
        if (rest.empty() || rest[0] != quote) break;
      }
      text += rest[0];
    }
    if (isInVersionComment && Contains(text, "*/")) RaiseUnclear();
    Add(GetKindOfQuoted(quote), ToLowerASCII(text));
  }

  void Add(StatementWord::Kind kind, std::string text) {
    words.push_back({.kind = kind, .text = std::move(text), .mayBeComment = isInVersionComment});
  }

  [[noreturn]] static void RaiseUnclear() { throw Error("$lang_messages.ERROR_SQL_COMMENT_UNCLEAR"); }

  const SQLServerType server;
  std::string_view rest;
  std::vector<StatementWord> words;
  bool isInVersionComment = false;
};

}  // namespace

std::vector<StatementWord> SplitStatement(SQLServerType server, std::string_view statement) {
  return StatementSplitter(server, statement).Split();
}

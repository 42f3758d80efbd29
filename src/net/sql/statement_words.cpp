/*
 * Cuts a statement into words, quoted pieces and single signs by the rules of its kind of server,
 * and tells from these whether the statement is a single question. The splitter eats the text from
 * the front: in each round of Split a blank, a comment or one word goes, so the rest gets shorter
 * until it is empty. Comments leave nothing behind, except those that MySQL runs, which come out
 * as words.
 */
#include "net/sql/statement_words.h"

#include <algorithm>
#include <cctype>

#include "base/sstring.h"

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
    // Readers stop at this word, and can look one place beyond each word in front of it without a
    // check.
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
    // MySQL reads "5--3" as a subtraction: only a blank, a control character or the end behind
    // "--" makes a comment of it.
    const bool hasBlank = rest.size() < 3 || static_cast<unsigned char>(rest[2]) <= ' ';
    return rest[0] == '#' || (rest.starts_with("--") && hasBlank);
  }

  bool SkipComment() {
    if (IsAtLineComment()) {
      // Without a line end find gives npos, and all of the rest goes.
      rest.remove_prefix(std::min(rest.find('\n'), rest.size()));
      return true;
    }
    if (IsMySQL() && (rest.starts_with("/*!") || rest.starts_with("/*M!"))) return false;  // it runs what stands there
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
    // A length of 0 means a sign, which is a single character: ">=" becomes ">" and "=".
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
      // The backslash goes and the character behind it is taken as it is, even a quote: "\n"
      // becomes "n".
      if (hasBackslashes && rest[0] == '\\' && rest.size() > 1) {
        rest.remove_prefix(1);
      } else if (rest[0] == quote) {
        rest.remove_prefix(1);
        // A doubled quote stands for one: 'it''s' gives it's. At the closing quote, break skips
        // the step of the loop, which would eat the character behind it.
        if (rest.empty() || rest[0] != quote) break;
      }
      text += rest[0];
    }
    Add(GetKindOfQuoted(quote), ToLowerASCII(text));
  }

  void Add(StatementWord::Kind kind, std::string text) { words.push_back({.kind = kind, .text = std::move(text)}); }

  const SQLServerType server;
  std::string_view rest;
  std::vector<StatementWord> words;
};

}  // namespace

std::vector<StatementWord> SplitStatement(SQLServerType server, std::string_view statement) {
  return StatementSplitter(server, statement).Split();
}

bool IsQuestion(SQLServerType server, std::string_view statement) {
  auto isOneOf = [](const StatementWord& word, std::initializer_list<std::string_view> texts) {
    return (word.kind == StatementWord::Word || word.kind == StatementWord::Sign) &&
           std::ranges::find(texts, word.text) != texts.end();
  };
  const std::vector<StatementWord> words = SplitStatement(server, statement);
  // The End word is no parenthesis, so there is always a word to look at. An empty statement then
  // fails at the next test.
  auto word = std::ranges::find_if_not(words, [&](const StatementWord& sign) { return isOneOf(sign, {"("}); });
  if (!isOneOf(*word, {"select", "with", "show", "explain", "describe", "desc"})) return false;
  for (; word->kind != StatementWord::End; ++word) {
    if (isOneOf(*word, {";"}) && word[1].kind != StatementWord::End) return false;
    if (isOneOf(*word, {"into"})) return false;  // a table, or a file of the server
    // A comment that some versions of MySQL run: only the server knows where texts begin and end behind it.
    if (isOneOf(*word, {"/"}) && isOneOf(word[1], {"*"})) return false;
    // MS SQL needs no semicolon between statements. These are all that lead out of a transaction there.
    if (server == SQLServerType::MSSQL && isOneOf(*word, {"commit", "rollback", "set", "exec", "execute"}))
      return false;
  }
  return true;
}

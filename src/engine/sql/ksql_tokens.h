#pragma once

#include <string>
#include <string_view>
#include <vector>

// The words of a query.
struct KSQLToken {
  enum class Kind {
    End,
    Word,        // letters, digits and some signs; in small letters
    Number,      // 10, -5 or 0.5
    QuotedName,  // "user": a name also where it would be a keyword
    Text,        // '/index.html'
    Symbol,      // <> is !=
  };
  Kind kind = Kind::End;
  std::string text;  // without the quotes; a quote in it was written twice
  size_t start = 0;  // where it lies in the query
  size_t end = 0;

  // The text for a message, cut when it is long.
  std::string Shown() const;
  // Whether this is the keyword or symbol.
  bool Is(std::string_view wanted) const { return (kind == Kind::Word || kind == Kind::Symbol) && text == wanted; }
};

// The last one is of kind End.
std::vector<KSQLToken> SplitIntoKSQLTokens(std::string_view query);

// Raises the message, and says where in the query the mistake is.
[[noreturn]] void RaiseKSQLError(std::string_view query, const KSQLToken& place, const std::string& message);

// Words that are names only in double quotes.
bool IsKSQLKeyword(std::string_view word);
// Writes a name so that it is read as one.
void AppendKSQLName(std::string& text, std::string_view name);
// Writes a text in quotes. Nothing but a quote means anything in it.
void AppendKSQLText(std::string& text, std::string_view value);

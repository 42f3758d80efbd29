/*
 * Splits the text of a query into tokens, raises errors that show where in the query they lie, and
 * writes names and texts back into query form. A Tokenizer walks over the query once with a
 * position that only grows: Next skips whitespace, then Read chooses the kind of token by its
 * first character. Tokens own their text, but their start and end are byte offsets, so
 * RaiseKSQLError must get the same query that the token came from. The writing functions double
 * the quotes inside a value, and ReadQuoted undoes that.
 */
#include "engine/sql/ksql_tokens.h"

#include <algorithm>

#include "base/errors.h"
#include "base/sstring.h"

namespace {

constexpr std::string_view whitespace = " \t\r\n\v\f";
constexpr std::string_view keywords[] = {"and", "as",    "distinct", "from",   "full", "group", "inner",
                                         "is",  "join",  "left",     "limit",  "not",  "null",  "on",
                                         "or",  "order", "right",    "select", "true", "where"};

// Bytes of other languages' letters count as letters.
bool IsWordCharacter(char c) {
  return IsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || static_cast<signed char>(c) < 0 ||
         std::string_view("_#%$@").find(c) != std::string_view::npos;
}

class Tokenizer {
 public:
  Tokenizer(std::string_view query) : query(query) {}

  // When nothing but whitespace is left, find_first_not_of gives npos, which min turns into the
  // size of the query. Read is then skipped and the token keeps its default kind End, on which
  // SplitIntoKSQLTokens stops.
  KSQLToken Next() {
    size_t start = std::min(query.find_first_not_of(whitespace, position), query.size());
    position = start;
    KSQLToken token;
    token.start = start;
    if (start < query.size()) Read(token);
    token.end = position;
    return token;
  }

 private:
  void Read(KSQLToken& token) {
    char c = query[position];
    // A minus is a sign when a digit follows at once: "a -5" gives a and -5, "a - 5" gives three
    // tokens, and "a-5" is one word, since the loop below takes the minus in.
    const bool isNegative = c == '-' && position + 1 < query.size() && IsDigit(query[position + 1]);
    if (c == '\'' || c == '"') {
      // The kind must be set before ReadQuoted, which may raise: RaiseKSQLError takes a token of
      // kind End for the end of the query.
      token.kind = c == '"' ? KSQLToken::Kind::QuotedName : KSQLToken::Kind::Text;
      ReadQuoted(token, c);
    } else if (IsWordCharacter(c) || isNegative) {
      // A name may hold a minus, but not begin with one.
      while (position < query.size() && (IsWordCharacter(query[position]) || query[position] == '-')) position++;
      token.text = ToLowerASCII(query.substr(token.start, position - token.start));
      // The sign is left out of the test, so "-5" is a number; "10a" is a word.
      const bool isNumber = std::all_of(token.text.begin() + isNegative, token.text.end(), IsDigit);
      token.kind = isNumber ? KSQLToken::Kind::Number : KSQLToken::Kind::Word;
      if (token.kind == KSQLToken::Kind::Number) ReadDecimals(token);
    } else {
      token.kind = KSQLToken::Kind::Symbol;
      const std::string_view two = query.substr(position, 2);
      const bool isDouble = two == "!=" || two == "<=" || two == ">=" || two == "<>";
      position += isDouble ? 2 : 1;
      token.text = two == "<>" ? "!=" : query.substr(token.start, position - token.start);
    }
  }

  // Leaves position behind the closing quote. In 'it''s' the first of the two quotes is stepped
  // over and the second is appended, which gives it's.
  void ReadQuoted(KSQLToken& token, char quote) {
    for (position++; position < query.size(); position++) {
      if (query[position] == quote) {
        position++;
        if (!query.substr(position).starts_with(quote)) return;
      }
      token.text += query[position];
    }
    token.end = position;
    RaiseKSQLError(query, token, std::string("Error parsing KSQL query; missing closing ") + quote);
  }

  void ReadDecimals(KSQLToken& token) {
    // Without a digit behind it, the point stays a token of its own: "0.5" is one number, "1." is
    // a number and a symbol.
    if (position + 1 >= query.size() || query[position] != '.' || !IsDigit(query[position + 1])) return;
    do position++;
    while (position < query.size() && IsDigit(query[position]));
    token.text = query.substr(token.start, position - token.start);
  }

  std::string_view query;
  size_t position = 0;
};

constexpr size_t excerptLength = 40;

// In UTF-8, the bytes of a character after its first have the form 10xxxxxx.
bool IsInsideCharacter(std::string_view text, size_t position) {
  return position < text.size() && (text[position] & 0xC0) == 0x80;
}

// A piece of the query for a message, which is one line.
std::string Excerpt(std::string_view query, size_t from, size_t to) {
  while (IsInsideCharacter(query, from)) from++;
  while (IsInsideCharacter(query, to)) to++;
  // Both ends have moved forward by the same rule, so two excerpts that share a border neither
  // repeat a character nor cut it.
  std::string line(query.substr(from, to - from));
  // As signed values the bytes of UTF-8 letters would be below the space and be replaced too,
  // hence the cast.
  std::replace_if(
      line.begin(), line.end(), [](char c) { return static_cast<unsigned char>(c) < ' '; }, ' ');
  return line;
}

}  // namespace

std::string KSQLToken::Shown() const {
  return Excerpt(text, 0, std::min(text.size(), excerptLength));
}

std::vector<KSQLToken> SplitIntoKSQLTokens(std::string_view query) {
  Tokenizer tokenizer(query);
  std::vector<KSQLToken> tokens;
  do tokens.push_back(tokenizer.Next());
  while (tokens.back().kind != KSQLToken::Kind::End);
  return tokens;
}

void RaiseKSQLError(std::string_view query, const KSQLToken& place, const std::string& message) {
  // Subtracting the smaller of the two keeps the unsigned offset from wrapping: start 50 gives 10,
  // start 12 gives 0.
  std::string before = Excerpt(query, place.start - std::min(place.start, excerptLength), place.start);
  if (place.kind == KSQLToken::Kind::End) throw PlainError(message + " at the end of: " + before);
  size_t end = std::min(place.end, place.start + excerptLength);
  throw PlainError(message + " at character " + std::to_string(place.start + 1) + ": " + before + "[" +
                   Excerpt(query, place.start, end) + "]" +
                   Excerpt(query, end, std::min(end + excerptLength, query.size())));
}

bool IsKSQLKeyword(std::string_view word) {
  return std::find(std::begin(keywords), std::end(keywords), word) != std::end(keywords);
}

static void AppendQuoted(std::string& text, std::string_view value, char quote) {
  text += quote;
  for (char c : value) {
    if (c == quote) text += quote;
    text += c;
  }
  text += quote;
}

void AppendKSQLName(std::string& text, std::string_view name) {
  // A minus is no word character here, so user-id is written in quotes.
  bool isPlain = !name.empty() && std::all_of(name.begin(), name.end(), IsWordCharacter) && !IsKSQLKeyword(name);
  if (isPlain) {
    text += name;
  } else {
    AppendQuoted(text, name, '"');
  }
}

void AppendKSQLText(std::string& text, std::string_view value) {
  AppendQuoted(text, value, '\'');
}

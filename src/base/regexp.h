#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/code_place.h"
#include "base/sstring.h"

// Regular expressions in the syntax of PCRE2, with the escapes of POSIX tools: "\<" and "\>" are the ends of a word,
// "\l" and "\u" a small letter and a capital, and a backslash in brackets stands for itself unless it makes \d, \s, \w
// or one of their opposites. The leftmost match counts; in it each piece takes as much as it can, from left to right,
// and the first alternative that leads to a match is taken. "." matches a line feed, too, and "^" and "$" match at
// every line break.

// Where the groups of the last match lie in the text that was searched, which must still exist.
// Reused from search to search, it allocates nothing.
class RegexpMatch {
 public:
  RegexpMatch();
  ~RegexpMatch();
  RegexpMatch(RegexpMatch&&) noexcept;
  RegexpMatch& operator=(RegexpMatch&&) noexcept;

  // Group 0 is the whole match. A group that took no part, or that the expression lacks, is empty.
  std::string_view operator[](size_t group) const;
  // Byte offsets in the text, the end exclusive; -1 for a group that took no part.
  int64_t Start(size_t group) const;
  int64_t End(size_t group) const;
  // Number of groups, the whole match included; 0 before the first match.
  size_t Count() const;

 private:
  friend class Regexp;
  struct Groups;
  std::unique_ptr<Groups> groups;
};

// A compiled expression. Copies share it, and any number of threads may search with it at once.
class Regexp {
 public:
  Regexp() = default;  // matches nothing
  // A pattern that is no expression gives an object that is not valid; see CompileRegexp for the twin that raises.
  explicit Regexp(std::string_view pattern, bool ignoreCase = false);

  bool IsValid() const { return compiled != nullptr; }
  const std::string& Pattern() const;
  // Without the whole match; 0 when the expression is not valid.
  size_t CountGroups() const;

  // Whether the expression matches somewhere in the text.
  bool Matches(std::string_view text) const;
  bool Search(std::string_view text, RegexpMatch& match) const;
  // Whether it matches the text from the first byte to the last.
  bool MatchesWhole(std::string_view text) const;

 private:
  struct Compiled;
  std::shared_ptr<Compiled> compiled;
};

// Raises "$lang_messages.ERROR_COMPILING_REGEXP" with the pattern when it is no regular expression.
Regexp CompileRegexp(std::string_view pattern, bool ignoreCase = false,
                     CodePlace where = CodePlace::Here());
// The expression for a wildcard pattern: "*" is any text, "?" any one letter. Anchored, it must match the whole text.
std::string WildcardToRegexp(std::string_view wildcard, bool anchored);

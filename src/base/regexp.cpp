#include "base/regexp.h"

#include <atomic>
#include <boost/regex.hpp>

#include "base/debug_output.h"
#include "base/errors.h"

struct RegexpMatch::Groups {
  const char* text = nullptr;
  boost::cmatch matches;
};

RegexpMatch::RegexpMatch() : groups(std::make_unique<Groups>()) {}
RegexpMatch::~RegexpMatch() = default;
RegexpMatch::RegexpMatch(RegexpMatch&&) noexcept = default;
RegexpMatch& RegexpMatch::operator=(RegexpMatch&&) noexcept = default;

std::string_view RegexpMatch::operator[](size_t group) const {
  const auto& part = groups->matches[static_cast<int>(group)];
  return part.matched ? std::string_view(part.first, static_cast<size_t>(part.length())) : std::string_view();
}

int64_t RegexpMatch::Start(size_t group) const {
  const auto& part = groups->matches[static_cast<int>(group)];
  return part.matched ? part.first - groups->text : -1;
}

int64_t RegexpMatch::End(size_t group) const {
  const auto& part = groups->matches[static_cast<int>(group)];
  return part.matched ? part.second - groups->text : -1;
}

size_t RegexpMatch::Count() const {
  return groups->matches.size();
}

struct Regexp::Compiled {
  Compiled(std::string_view pattern, boost::regex::flag_type flags)
      : pattern(pattern), expression(this->pattern, flags) {}

  const std::string pattern;
  const boost::regex expression;
  std::atomic<bool> reported = false;  // that it was too complex for a text
};

Regexp::Regexp(std::string_view pattern, bool ignoreCase) {
  boost::regex::flag_type flags = boost::regex::extended;
  if (ignoreCase) flags |= boost::regex::icase;
  try {
    compiled = std::make_shared<Compiled>(pattern, flags);
  } catch (const boost::regex_error&) {
    // The object stays invalid: callers name the pattern in their own message.
  }
}

const std::string& Regexp::Pattern() const {
  static const std::string none;
  return compiled ? compiled->pattern : none;
}

// A search that Boost gives up as too complex ends in an exception. It counts as no match, and lines of a log may be
// missing for it, so the message log names the expression.
template <class Operation>
bool Regexp::Try(Operation operation) const {
  if (!compiled) return false;
  try {
    return operation(compiled->expression);
  } catch (const std::runtime_error&) {
    if (!compiled->reported.exchange(true)) {
      LogToMessagesFile(
          "Warning: this regular expression is too complex for some texts, which count as not matching: " +
          compiled->pattern);
    }
    return false;
  }
}

bool Regexp::Matches(std::string_view text) const {
  return Try([&](const boost::regex& expression) {
    return boost::regex_search(text.data(), text.data() + text.size(), expression, boost::match_any);
  });
}

// Not by the POSIX rule of the longest match: with it Boost is many times slower, and gives the groups of optional
// pieces wrong texts.
bool Regexp::Search(std::string_view text, RegexpMatch& match) const {
  match.groups->text = text.data();
  return Try([&](const boost::regex& expression) {
    return boost::regex_search(text.data(), text.data() + text.size(), match.groups->matches, expression,
                               boost::match_perl);
  });
}

bool Regexp::MatchesWhole(std::string_view text) const {
  return Try([&](const boost::regex& expression) {
    return boost::regex_match(text.data(), text.data() + text.size(), expression);
  });
}

Regexp CompileRegexp(std::string_view pattern, bool ignoreCase, std::source_location where) {
  Regexp expression(pattern, ignoreCase);
  if (!expression.IsValid()) throw Error("$lang_messages.ERROR_COMPILING_REGEXP", {pattern}, where);
  return expression;
}

std::string WildcardToRegexp(std::string_view wildcard, bool anchored) {
  std::string expression = anchored ? "^" : "";
  for (char c : wildcard) {
    if (c == '*') {
      expression += ".*";
    } else if (c == '?') {
      expression += '.';
    } else {
      if (std::string_view("+.[]{}()$^|\\").find(c) != std::string_view::npos) expression += '\\';
      expression += c;
    }
  }
  if (anchored) expression += '$';
  return expression;
}

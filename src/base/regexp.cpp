#include "base/regexp.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <new>
#include <utility>

#include "base/debug_output.h"
#include "base/errors.h"

namespace {

template <auto release>
struct Free {
  void operator()(auto* object) const { release(object); }
};
using Code = std::unique_ptr<pcre2_code, Free<pcre2_code_free>>;
using MatchData = std::unique_ptr<pcre2_match_data, Free<pcre2_match_data_free>>;

template <class Made>
Made* OrThrow(Made* made) {
  if (!made) throw std::bad_alloc();
  return made;
}

// What each thread searches with. Without a stack of their own compiled expressions have 32 KB, too little for texts of
// some thousand characters; without the limit a careless expression takes minutes for a line.
struct Searcher {
  Searcher() {
    pcre2_set_match_limit(context.get(), 1'000'000);
    pcre2_jit_stack_assign(context.get(), nullptr, stack.get());
  }

  std::unique_ptr<pcre2_match_context, Free<pcre2_match_context_free>> context{
      OrThrow(pcre2_match_context_create(nullptr))};
  std::unique_ptr<pcre2_jit_stack, Free<pcre2_jit_stack_free>> stack{
      OrThrow(pcre2_jit_stack_create(32 << 10, 16 << 20, nullptr))};
  MatchData noGroups{OrThrow(pcre2_match_data_create(1, nullptr))};
};

// Made in a function, since an error in it, when memory is limited, would end the process elsewhere.
const Searcher& GetSearcher() {
  thread_local const Searcher searcher;
  return searcher;
}

// Writes an expression in the syntax of PCRE2, which has other escapes and reads those in classes, too.
class Translation {
 public:
  explicit Translation(std::string_view pattern) : pattern(pattern) {
    while (at < pattern.size()) {
      if (pattern[at] == '[') {
        CopyClass();
      } else if (pattern[at] == '\\' && at + 1 < pattern.size()) {
        CopyEscape();
      } else {
        text += pattern[at++];
      }
    }
  }

  std::string text;

 private:
  void Copy(size_t length) {
    text += pattern.substr(at, length);
    at = std::min(at + length, pattern.size());
  }

  // Only \d, \s, \w and their opposites have a meaning in a class: any other backslash stands for itself.
  void CopyClass() {
    Copy(pattern.substr(at, 2) == "[^" ? 2 : 1);
    for (const size_t first = at; at < pattern.size() && (at == first || pattern[at] != ']');) {
      const size_t named = pattern.substr(at, 2) == "[:" ? pattern.find(":]", at) : pattern.npos;
      if (named != pattern.npos) {
        Copy(named + 2 - at);
        continue;
      }
      if (pattern[at] == '\\' && pattern.find_first_of("dswDSW", at + 1) != at + 1) text += '\\';
      Copy(1);
    }
    Copy(1);
  }

  void CopyEscape() {
    static constexpr std::pair<char, std::string_view> meanings[] = {
        {'<', "\\b(?=\\w)"},  {'>', "\\b(?<=\\w)"}, {'`', "\\A"},          {'\'', "\\z"},         {'v', "\\x0b"},
        {'l', "[[:lower:]]"}, {'u', "[[:upper:]]"}, {'L', "[^[:lower:]]"}, {'U', "[^[:upper:]]"},
    };
    const char escaped = pattern[at + 1];
    if (escaped == 'Q') return Copy(std::min(pattern.find("\\E", at), pattern.size()) + 2 - at);  // as it stands
    const auto* meaning = std::ranges::find(meanings, escaped, &std::pair<char, std::string_view>::first);
    if (meaning != std::end(meanings)) {
      text += meaning->second;
    } else {
      if (std::string_view("EFIJKMORTYgijkmoqy").find(escaped) == std::string_view::npos) text += '\\';
      text += escaped;
    }
    at += 2;
  }

  std::string_view pattern;
  size_t at = 0;
};

Code Compile(const std::string& expression, uint32_t options) {
  static pcre2_compile_context* const context = [] {
    pcre2_compile_context* made = OrThrow(pcre2_compile_context_create(nullptr));
    pcre2_set_newline(made, PCRE2_NEWLINE_ANYCRLF);
    return made;
  }();
  int error = 0;
  size_t place = 0;
  Code code(pcre2_compile(reinterpret_cast<PCRE2_SPTR>(expression.data()), expression.size(),
                          options | PCRE2_DOTALL | PCRE2_MULTILINE | PCRE2_ALT_CIRCUMFLEX, &error, &place, context));
  // Where the system forbids code that is made at run time, searches do without.
  if (code) pcre2_jit_compile(code.get(), PCRE2_JIT_COMPLETE);
  return code;
}

}  // namespace

struct RegexpMatch::Groups {
  const char* text = nullptr;
  MatchData data;
  size_t count = 0;  // the whole match included
  size_t set = 0;    // the groups from here on took no part
};

RegexpMatch::RegexpMatch() : groups(std::make_unique<Groups>()) {}
RegexpMatch::~RegexpMatch() = default;
RegexpMatch::RegexpMatch(RegexpMatch&&) noexcept = default;
RegexpMatch& RegexpMatch::operator=(RegexpMatch&&) noexcept = default;

std::string_view RegexpMatch::operator[](size_t group) const {
  const int64_t start = Start(group);
  return start < 0 ? std::string_view()
                   : std::string_view(groups->text + start, static_cast<size_t>(End(group) - start));
}

int64_t RegexpMatch::Start(size_t group) const {
  return group < groups->set ? static_cast<int64_t>(pcre2_get_ovector_pointer(groups->data.get())[2 * group]) : -1;
}

int64_t RegexpMatch::End(size_t group) const {
  return group < groups->set ? static_cast<int64_t>(pcre2_get_ovector_pointer(groups->data.get())[2 * group + 1]) : -1;
}

size_t RegexpMatch::Count() const {
  return groups->count;
}

struct Regexp::Compiled {
  // The number of groups that are set, or a negative one for no match. A search that is given up as too complex counts
  // as no match, and lines of a log may be missing for it, so the message log names the expression.
  int Run(const Code& by, std::string_view text, const MatchData& data) {
    const int result = pcre2_match(by.get(), reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(), 0, 0, data.get(),
                                   GetSearcher().context.get());
    if (result < PCRE2_ERROR_NOMATCH && !reported.exchange(true)) {
      LogToMessagesFile(
          "Warning: this regular expression is too complex for some texts, which count as not matching: " + pattern);
    }
    return result;
  }

  std::string pattern;
  std::string translated;
  uint32_t options = 0;
  Code code;
  uint32_t groups = 0;  // the whole match included
  std::once_flag wholeAsked;
  Code whole;                          // for MatchesWhole
  std::atomic<bool> reported = false;  // that it was too complex for a text
};

Regexp::Regexp(std::string_view pattern, bool ignoreCase) {
  auto made = std::make_shared<Compiled>();
  made->pattern = pattern;
  made->translated = Translation(pattern).text;
  made->options = ignoreCase ? PCRE2_CASELESS : 0;
  made->code = Compile(made->translated, made->options);
  if (!made->code) return;  // the object stays invalid: callers name the pattern in their own message
  pcre2_pattern_info(made->code.get(), PCRE2_INFO_CAPTURECOUNT, &made->groups);
  made->groups++;
  compiled = std::move(made);
}

const std::string& Regexp::Pattern() const {
  static const std::string none;
  return compiled ? compiled->pattern : none;
}

size_t Regexp::CountGroups() const {
  return compiled ? compiled->groups - 1 : 0;
}

bool Regexp::Matches(std::string_view text) const {
  return compiled && compiled->Run(compiled->code, text, GetSearcher().noGroups) >= 0;
}

bool Regexp::Search(std::string_view text, RegexpMatch& match) const {
  RegexpMatch::Groups& groups = *match.groups;
  groups.set = groups.count = 0;
  if (!compiled) return false;
  if (!groups.data || pcre2_get_ovector_count(groups.data.get()) < compiled->groups) {
    groups.data.reset(OrThrow(pcre2_match_data_create(compiled->groups, nullptr)));
  }
  const int set = compiled->Run(compiled->code, text, groups.data);
  if (set < 0) return false;
  groups.text = text.data();
  groups.set = static_cast<size_t>(set);
  groups.count = compiled->groups;
  return true;
}

bool Regexp::MatchesWhole(std::string_view text) const {
  if (!compiled) return false;
  std::call_once(compiled->wholeAsked, [this] {
    compiled->whole = Compile(compiled->translated, compiled->options | PCRE2_ANCHORED | PCRE2_ENDANCHORED);
  });
  return compiled->Run(compiled->whole, text, GetSearcher().noGroups) >= 0;
}

Regexp CompileRegexp(std::string_view pattern, bool ignoreCase, CodePlace where) {
  Regexp expression(pattern, ignoreCase);
  if (!expression.IsValid()) throw Error("$lang_messages.ERROR_COMPILING_REGEXP", {pattern}, where);
  return expression;
}

std::string WildcardToRegexp(std::string_view wildcard, bool anchored) {
  // A letter of UTF-8 is taken as a whole, any other byte for itself.
  constexpr const char* anyLetter = "(?>[\xC0-\xFF][\x80-\xBF]{1,3}|.)";
  std::string expression = anchored ? "^" : "";
  for (char c : wildcard) {
    if (c == '*') {
      expression += ".*";
    } else if (c == '?') {
      expression += anyLetter;
    } else {
      if (std::string_view("+.[]{}()$^|\\").find(c) != std::string_view::npos) expression += '\\';
      expression += c;
    }
  }
  if (anchored) expression += '$';
  return expression;
}

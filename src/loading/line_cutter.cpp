/*
 * Splits raw text into lines without copying them. Next finds the line end that counts, joins
 * lines that continue, and returns views into the caller's buffer, which it may change. The quote
 * search keeps its progress in openUpTo, a pointer into that same buffer.
 */
#include "loading/line_cutter.h"

#include <algorithm>
#include <cstring>

#include "logs/entries/log_options.h"
#include "logs/entries/quoted_values.h"

constexpr std::ptrdiff_t longestQuotedLine = 1 << 20;

LineCutter::LineCutter(const LogFormatOptions& options) : options(options) {
  const std::string& expression = options.ignoreNewlinesAfterLogLineRegexp;
  if (!expression.empty()) continued = CompileRegexp(expression);
}

// The first CR or LF, or the end.
char* LineCutter::FindLineEnd(char* from, char* end) {
  // A CR is sought only before this LF, so text without any is not scanned to its end for each
  // line.
  auto* lineFeed = static_cast<char*>(std::memchr(from, '\n', static_cast<size_t>(end - from)));
  if (lineFeed) end = lineFeed;
  auto* carriageReturn = static_cast<char*>(std::memchr(from, '\r', static_cast<size_t>(end - from)));
  return carriageReturn ? carriageReturn : end;
}

// CR LF is one line end.
static char* BehindLineEnd(char* lineEnd, char* end) {
  bool both = *lineEnd == '\r' && lineEnd + 1 < end && lineEnd[1] == '\n';
  return lineEnd + (both ? 2 : 1);
}

bool LineCutter::GoesOnBehind(std::string_view text, bool beginsInQuotes) const {
  const QuotedValues quotes{options.fieldSeparator, options.backslashEscapes};
  if (options.quotesBeginValues) return quotes.GoOnBehind(text, beginsInQuotes);
  // An odd number of quotes flips the state: one quote opens a value from outside and closes it
  // from inside.
  return beginsInQuotes != (std::ranges::count(text, '"') % 2 == 1);
}

char* LineCutter::FindEndOutsideQuotes(char* from, char* end, bool last) {
  char* const firstEnd = FindLineEnd(from, end);
  if (!options.allowNewlinesInsideQuotes || !GoesOnBehind({from, firstEnd}, false)) return firstEnd;
  char* lineEnd = std::max(firstEnd, openUpTo);
  while (lineEnd - from <= longestQuotedLine) {
    // Nothing follows this line end. Returning the end makes Next wait; with the last data the
    // quote stays unclosed, and the line stops at its first end.
    if (end - lineEnd <= 1) return last ? firstEnd : end;
    char* const next = lineEnd + 1;
    lineEnd = FindLineEnd(next, end);
    if (!GoesOnBehind({next, lineEnd}, true)) return lineEnd;
    openUpTo = lineEnd;
  }
  // Past the limit, an unclosed quote costs no more than its own line.
  return firstEnd;
}

bool LineCutter::AwaitMore() {
  // The rest may move before the next call, as LogRun::HandleText copies it to the front.
  openUpTo = nullptr;
  return false;
}

bool LineCutter::Next(char*& at, char* end, bool last, std::string_view& line) {
  if (at == end) return AwaitMore();
  char* start = at;
  char* part = start;
  char* lineEnd;
  for (;;) {
    lineEnd = FindEndOutsideQuotes(part, end, last);
    bool mayGoOn = lineEnd == end || (*lineEnd == '\r' && lineEnd + 1 == end);  // an LF may follow the CR
    if (mayGoOn && !last && static_cast<size_t>(end - start) < longestLine) return AwaitMore();
    if (lineEnd == end || !continued.IsValid() || !continued.Matches({part, lineEnd})) break;
    // The two lines become one, with "$" for each character of the line end.
    part = BehindLineEnd(lineEnd, end);
    // This stays in the buffer, so a line that has to wait comes back already joined.
    std::fill(lineEnd, part, '$');
  }
  line = {start, lineEnd};
  at = lineEnd == end ? end : BehindLineEnd(lineEnd, end);
  return true;
}

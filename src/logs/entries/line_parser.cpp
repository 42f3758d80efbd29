#include "logs/entries/line_parser.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "base/debug_output.h"
#include "base/ip_address.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_entry.h"
#include "logs/entries/parse_trace.h"
#include "logs/entries/quoted_values.h"
#include "logs/entries/visitor_address.h"

namespace {

bool IsBlank(char c) {
  return static_cast<unsigned char>(c) <= ' ' && (c == ' ' || c == '\t' || c == '\n');
}

// The date of the common log format, in brackets.
struct DatePlace {
  size_t start = 0;  // or else the end of the line
  size_t end = 0;    // npos: no request follows
};

// Finds the next one. Anybody can send a user name with brackets; but servers escape quotes, so that the first one
// behind a bracket is that of the request.
DatePlace FindDate(std::string_view line, size_t from = 0) {
  const size_t end = line.find("] \"", from);
  const char* const text = line.data() + from;
  const auto* start = static_cast<const char*>(end == line.npos ? memchr(text, '[', line.size() - from)
                                                                : memrchr(text, '[', end - from));
  return {start ? static_cast<size_t>(start - line.data()) : line.size(), end};
}

// Cuts a line into its columns. A quoted value is one column, whatever stands in it; what stood before the
// quote in the same column is dropped (user="J. Doe" is J. Doe).
class ColumnCutter {
 public:
  ColumnCutter(const LineLayout& layout, std::string_view line, const DatePlace& date, TextArena& texts)
      : layout(layout),
        line(line),
        date(date),
        texts(texts),
        closingQuotes(QuotesAreText() ? noQuotes : layout.closingQuote) {}

  // After the last column every further one is empty.
  std::string_view Next() {
    if (layout.quotesBeginValues) return NextOfTable();
    return layout.separator.empty() ? NextBetweenBlanks() : NextBetweenSeparators();
  }

  // Passes what may stand in front of the client, where the common log format has no column for it: the name of the
  // site ("www.example.org:443 198.51.100.7 - - ["), which it returns, or what a container says of each line. The
  // client is what stands right before " - "; behind proxies it is a list: "203.0.113.9, 10.0.0.1 - - [".
  std::string_view SkipToClient() {
    constexpr std::string_view unnamed = " - ";
    const size_t firstEnd = std::min(line.find(' '), line.size());
    if (line.substr(firstEnd).starts_with(unnamed)) {
      endOfClient = firstEnd;
      return {};
    }
    const std::string_view columns = line.substr(0, date.start);
    const size_t end = columns.find(unnamed);
    const size_t last = columns.find_last_not_of(' ', end);
    if (end == columns.npos || end + unnamed.size() == columns.size() || last == columns.npos) {
      const std::string_view site = TakeVirtualHost();
      endOfClient = FindEndOfList(at + 1);
      return site;
    }
    endOfClient = last + 1;
    const auto startOfWord = [&](size_t place) { return line.rfind(' ', place) + 1; };
    at = startOfWord(last);
    while (at > 1 && line[at - 2] == ',') at = startOfWord(at - 2);
    // "10.0.0.6 (203.0.113.7) - - [": for whom it asks.
    if (at > 1 && line[at] == '(') at = startOfWord(at - 2);
    return at == firstEnd + 1 ? VirtualHostOf(line.substr(0, firstEnd)) : std::string_view();
  }

  // The whole list, without those for whom it asks. Visitors can send its beginning, so that quotes and brackets are
  // none there.
  std::string_view NextClient() {
    SkipBlanks();
    const size_t start = std::exchange(at, std::max(at, endOfClient));
    const std::string_view list = line.substr(start, at - start);
    return list.substr(0, list.find(" ("));
  }

  // What stands in front of the next column, and behind the last one.
  std::string_view Passed() const { return line.substr(0, at); }
  std::string_view Rest() const { return line.substr(at); }

  // A user name that may hold blanks, up to the date behind it.
  std::string_view NextUser() {
    SkipBlanks();
    const bool isBehind = date.start < at || date.start == line.size();
    const size_t end = isBehind ? FindDate(line, at).start : date.start;
    std::string_view user = line.substr(at, end - at);
    at = end;
    while (user.ends_with(' ')) user.remove_suffix(1);
    return WithoutQuotes(user);
  }

 private:
  static constexpr std::array<char, 256> noQuotes{};

  // Without " - " a list goes on to the first word that no comma ends.
  size_t FindEndOfList(size_t place) const {
    size_t end = std::min(line.find(' ', place), line.size());
    while (end < line.size() && line[end - 1] == ',') end = std::min(line.find(' ', end + 1), line.size());
    return end;
  }

  // IIS writes the quotes that visitors send as they are, and no blanks: each word is a column.
  bool QuotesAreText() const {
    return layout.wordsOfPlainLine > 0 && Contains(line, '"') &&
           std::ranges::count(line, ' ') + 1 == layout.wordsOfPlainLine;
  }

  // In front of the client there may be a number, too, such as the time that the answer took.
  static std::string_view VirtualHostOf(std::string_view word) {
    const bool isNumber = word.find_first_not_of("0123456789.") == word.npos && std::ranges::count(word, '.') < 2;
    return isNumber ? std::string_view() : word;
  }

  // The first word, if it looks like the name of a site.
  std::string_view TakeVirtualHost() {
    size_t end = std::min(line.find(' '), line.size());
    std::string_view first = line.substr(0, end);
    std::string_view second = line.substr(std::min(end + 1, line.size()));
    second = second.substr(0, second.find(' '));
    size_t colon = first.find(':');
    bool hasPort = colon < first.size() - 1 && first.find_first_not_of("0123456789", colon + 1) == first.npos;
    bool addressFollows = second.find_first_of(".:") != second.npos && !first.ends_with(',');
    if (!hasPort && !addressFollows) return {};
    at = end;
    return VirtualHostOf(first);
  }

  void SkipBlanks() {
    while (at < line.size() && IsBlank(line[at])) at++;
  }

  std::string_view NextBetweenBlanks() {
    SkipBlanks();
    size_t end = at;
    while (end < line.size() && !IsBlank(line[end]) && !ClosingQuote(end)) end++;
    std::string_view word = line.substr(at, end - at);
    at = end;
    if (end < line.size() && !IsBlank(line[end])) return ReadQuoted(ClosingQuote(end));
    return WithoutQuotes(word);
  }

  std::string_view NextOfTable() {
    const QuotedValues quotes{layout.separator, layout.backslashEscapes};
    const QuotedValues::Value value = quotes.Read(line, at);
    at = value.next;
    // Some programs put quotes around values and leave those inside as they are: "he said "yes"".
    const std::string_view text = value.isQuoted ? value.text : WithoutQuotes(value.text);
    return value.hasEscapes ? quotes.Unescape(text, texts) : text;
  }

  std::string_view NextBetweenSeparators() {
    size_t start = at;
    for (; at < line.size(); at++) {
      if (line[at] == layout.separator[0] && line.substr(at).starts_with(layout.separator)) {
        std::string_view text = line.substr(start, at - start);
        at += layout.separator.size();
        return WithoutQuotes(text);
      }
      if (char closing = ClosingQuote(at)) {
        std::string_view text = ReadQuoted(closing);
        size_t separator = line.find(layout.separator, at);
        at = separator == std::string_view::npos ? line.size() : separator + layout.separator.size();
        return text;
      }
    }
    return WithoutQuotes(line.substr(start));
  }

  // Of the quote that a character opens; 0 for all others.
  char ClosingQuote(size_t i) const { return closingQuotes[static_cast<unsigned char>(line[i])]; }

  // Reads on behind the opening quote. Most values end with the next quote, and a blank behind it.
  std::string_view ReadQuoted(char closing) {
    const size_t start = at + 1, end = line.find(closing, start);
    const bool isPlain =
        end != line.npos && line[end - 1] != '\\' && (end + 1 == line.size() || IsBlank(line[end + 1]));
    if (!isPlain) return FindClosingQuote(closing);
    at = end + 1;
    return line.substr(start, end - start);
  }

  // A quote in the middle of a word does not close: between blanks, only one that a blank or the end of the line
  // follows.
  std::string_view FindClosingQuote(char closing) {
    size_t start = ++at;
    bool doubled = false;
    for (;; at++) {
      at = line.find(closing, at);
      if (at == std::string_view::npos) {
        at = line.size();
        return Unescape(line.substr(start), doubled);
      }
      bool last = at + 1 == line.size();
      if (IsEscaped(start)) continue;
      if (closing == '"' && !last && line[at + 1] == '"') {
        doubled = true;
        at++;
      } else if (last || !layout.separator.empty() || IsBlank(line[at + 1])) {
        break;
      }
    }
    return Unescape(line.substr(start, at++ - start), doubled);
  }

  // An even number of backslashes stands for backslashes, an odd one escapes what follows.
  bool IsEscaped(size_t start) const {
    size_t backslash = at;
    while (layout.backslashEscapes && backslash > start && line[backslash - 1] == '\\') backslash--;
    return (at - backslash) % 2 == 1;
  }

  // Two double quotes in a quoted value stand for one.
  std::string_view Unescape(std::string_view text, bool doubled) {
    if (!doubled) return text;
    char* place = texts.Take(text.size());
    size_t size = 0;
    for (size_t i = 0; i < text.size(); i++) {
      place[size++] = text[i];
      if (text[i] == '"') i++;
    }
    return {place, size};
  }

  static std::string_view WithoutQuotes(std::string_view text) {
    bool quoted = text.size() >= 2 && text.front() == '"' && text.back() == '"';
    return quoted ? text.substr(1, text.size() - 2) : text;
  }

  const LineLayout& layout;
  std::string_view line;
  DatePlace date;  // the first one
  TextArena& texts;
  const std::array<char, 256>& closingQuotes;
  size_t at = 0;
  size_t endOfClient = 0;
};

// "[Fri Mar 01 04:05:06 2024] [error] ...", "[01-Mar-2024 04:05:06 UTC] PHP Warning: ..."
bool BeginsWithTime(std::string_view line) {
  constexpr size_t hour = 3;  // with the blank in front of it
  const size_t colon = line.find(':'), end = line.find(']');
  return line.starts_with('[') && end != line.npos && colon < end && colon > hour && line[colon - hour] == ' ' &&
         line.find(':', colon + 1) == colon + hour;
}

// Lines of other logs get into the same folder or file, also such with further columns in front of the request. Where a
// line begins with a bracket or a quote, visitors may have sent it: then there is a client in front of the date.
bool IsCommonLogFormat(std::string_view line, const DatePlace& date, bool requestFollowsDate) {
  if (line.starts_with('[') || line.starts_with('"')) {
    const size_t client = line.find(" - ");
    return client < date.end && date.end != line.npos && date.start > client && !BeginsWithTime(line.substr(0, client));
  }
  if (line.find(" [", date.start - 1) == line.npos && !Contains(line, " [")) return false;
  return !requestFollowsDate || date.end != line.npos || !Contains(line, '"');
}

}  // namespace

void LineParser::Parse(LogEntry& entry) {
  entry.parsed = true;
  if (entry.fieldsSetByScript) return;
  switch (entry.layout->format) {
    case LineFormat::Script:
      break;
    case LineFormat::Pattern:
      ParseByPattern(entry);
      break;
    case LineFormat::Columns:
      ParseColumns(entry);
      break;
  }
}

void LineParser::Reject(LogEntry& entry) {
  entry.rejectedByFormat = true;
  TraceMessage(entry.GetContext(), Debug::Parsing, "$lang_messages.MSG_REJECT_REGEXP_NOMATCH");
}

void LineParser::ParseByPattern(LogEntry& entry) {
  const LineLayout& layout = *entry.layout;
  const RegexpMatch& match = entry.match;
  if (!layout.pattern.Search(entry.line, entry.match)) return Reject(entry);
  const std::vector<int>& fields = layout.fieldOfGroup;
  for (size_t i = 0; i < fields.size() && i + 1 < match.Count(); i++) {
    if (fields[i] == -1 || match.Start(i + 1) < 0 || entry.HasValue(fields[i])) continue;
    entry.StoreView(fields[i], match[i + 1]);
    TraceField(entry.GetContext(), "$lang_messages.MSG_REGEX_LOG_FORMAT_FIELD", layout.fields[fields[i]].name,
               match[i + 1]);
  }
  std::string_view furtherColumns;
  const size_t agent = static_cast<size_t>(layout.numbers.agent) + 1;  // 0 without one
  if (agent > 0 && agent < match.Count() && match.Start(agent) >= 0) {
    furtherColumns = entry.line.substr(static_cast<size_t>(match.End(agent)));
    if (furtherColumns.starts_with('"')) furtherColumns.remove_prefix(1);
  }
  FindVisitor(entry, {}, furtherColumns);
}

static void ShowStoredText(const LogEntry& entry, int field, std::string_view text) {
  DebugLine(Debug::Parsing, "Setting log field ", entry.Layout().fields[field].name, " to ", text);
}

// What a script has set stays.
static inline void StoreText(LogEntry& entry, int field, std::string_view text) {
  if (field == -1 || entry.HasValue(field)) return;
  entry.StoreView(field, text);
  if (IsDebugOn(Debug::Parsing)) ShowStoredText(entry, field, text);
}

void LineParser::ParseColumns(LogEntry& entry) {
  const LineLayout& layout = *entry.layout;
  const DatePlace date = layout.userColumn == -1 ? DatePlace() : FindDate(entry.line);
  if (layout.beginsWithClient && !IsCommonLogFormat(entry.line, date, layout.requestFollowsDate)) return Reject(entry);
  ColumnCutter cutter(layout, entry.line, date, entry.texts);
  if (layout.beginsWithClient) StoreText(entry, layout.virtualHost, cutter.SkipToClient());
  std::string_view clients, furtherColumns;
  bool tracing = IsDebugOn(Debug::Parsing);
  for (int i = 1; i < static_cast<int>(layout.columns.size()); i++) {
    const bool isClient = i == 1 && layout.beginsWithClient;
    std::string_view text = isClient ? cutter.NextClient() : i == layout.userColumn ? cutter.NextUser() : cutter.Next();
    if (isClient) clients = cutter.Passed();
    if (i == layout.agentColumn) furtherColumns = cutter.Rest();
    const LineColumn& column = layout.columns[i];
    if (tracing) {
      TraceMessage(entry.GetContext(), Debug::Parsing, "$lang_messages.MSG_GOT_LOG_TOKEN");
      DebugLine(Debug::Parsing, " '", text, "' (index=", i, ")");
    }
    StoreText(entry, column.field, text);
    if (!column.words.empty()) StoreWords(entry, column, text);
  }
  FindVisitor(entry, clients, furtherColumns);
}

void LineParser::FindVisitor(LogEntry& entry, std::string_view clients, std::string_view furtherColumns) {
  const LineLayout& layout = *entry.layout;
  const int host = layout.numbers.host;
  if (!entry.HasValue(host)) return;
  const std::string_view given = entry.values[host];
  std::string_view visitor = GetFirstClient(given);
  const std::string_view forwardedFor =
      entry.HasValue(layout.forwardedFor) ? entry.values[layout.forwardedFor] : std::string_view();
  const std::string_view named =
      FindNamedVisitor(visitor, clients.empty() ? given : clients, forwardedFor, furtherColumns);
  if (!named.empty()) {
    visitor = named;
    // It stood in the place of the site.
    if (entry.HasValue(layout.virtualHost) && Contains(entry.values[layout.virtualHost], named))
      entry.StoreView(layout.virtualHost, {});
  }
  const bool isGiven = visitor.data() == given.data() && visitor.size() == given.size();
  if (!isGiven) entry.SetField(host, visitor);
}

void LineParser::StoreWords(LogEntry& entry, const LineColumn& column, std::string_view text) {
  size_t at = 0;
  for (size_t i = 0; i < column.words.size(); i++) {
    while (at < text.size() && IsBlank(text[at])) at++;
    if (i == column.pageWord) return StorePageWords(entry, column, text.substr(at));
    size_t start = at;
    while (at < text.size() && !IsBlank(text[at])) at++;
    StoreText(entry, column.words[i], text.substr(start, at - start));
  }
}

// "/my file.html HTTP/1.1": the words behind the page are counted from the end.
void LineParser::StorePageWords(LogEntry& entry, const LineColumn& column, std::string_view text) {
  while (!text.empty() && IsBlank(text.back())) text.remove_suffix(1);
  for (size_t i = column.words.size() - 1; i > column.pageWord; i--) {
    size_t blank = text.rfind(' ');
    StoreText(entry, column.words[i], blank == text.npos ? std::string_view() : text.substr(blank + 1));
    text = text.substr(0, blank);
  }
  StoreText(entry, column.words[column.pageWord], text);
}

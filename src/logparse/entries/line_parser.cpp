#include "logparse/entries/line_parser.h"

#include "foundation/debug_output.h"
#include "logparse/entries/log_parse_state.h"
#include "logparse/entries/parse_trace.h"

namespace {

bool IsBlank(char c) {
  return c == ' ' || c == '\t' || c == '\n';
}

// Cuts a line into its columns. A quoted value is one column, whatever stands in it; what stood before the
// quote in the same column is dropped (user="J. Doe" is J. Doe).
class ColumnCutter {
 public:
  ColumnCutter(const LineLayout& layout, std::string_view line, TextArena& texts)
      : layout(layout), line(line), texts(texts) {}

  // After the last column every further one is empty.
  std::string_view Next() { return layout.separator.empty() ? NextBetweenBlanks() : NextBetweenSeparators(); }

  // A user name that may hold blanks, up to the bracket of the date behind it.
  std::string_view NextUser() {
    SkipBlanks();
    size_t end = std::min(line.find('[', at), line.size());
    std::string_view user = line.substr(at, end - at);
    at = end;
    while (user.ends_with(' ')) user.remove_suffix(1);
    return WithoutQuotes(user);
  }

 private:
  void SkipBlanks() {
    while (at < line.size() && IsBlank(line[at])) at++;
  }

  std::string_view NextBetweenBlanks() {
    SkipBlanks();
    size_t start = at;
    for (; at < line.size() && !IsBlank(line[at]); at++) {
      if (char closing = ClosingQuote()) return ReadQuoted(closing);
    }
    return WithoutQuotes(line.substr(start, at - start));
  }

  std::string_view NextBetweenSeparators() {
    size_t start = at;
    for (; at < line.size(); at++) {
      if (line[at] == layout.separator[0] && line.substr(at).starts_with(layout.separator)) {
        std::string_view text = line.substr(start, at - start);
        at += layout.separator.size();
        return WithoutQuotes(text);
      }
      if (char closing = ClosingQuote()) {
        std::string_view text = ReadQuoted(closing);
        size_t separator = line.find(layout.separator, at);
        at = separator == std::string_view::npos ? line.size() : separator + layout.separator.size();
        return text;
      }
    }
    return WithoutQuotes(line.substr(start));
  }

  char ClosingQuote() const { return layout.closingQuote[static_cast<unsigned char>(line[at])]; }

  // Reads on behind the opening quote. A quote in the middle of a word does not close: between blanks, only one that a
  // blank or the end of the line follows.
  std::string_view ReadQuoted(char closing) {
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
  TextArena& texts;
  size_t at = 0;
};

}  // namespace

void LineParser::Parse(RunContext& ctx, LogEntry& entry) {
  entry.parsed = true;
  if (entry.fieldsSetByScript) return;
  switch (entry.layout->method) {
    case LineLayout::Method::Script:
      break;
    case LineLayout::Method::Pattern:
      ParseByPattern(ctx, entry);
      break;
    case LineLayout::Method::Columns:
      ParseColumns(ctx, entry);
      break;
  }
}

void LineParser::ParseByPattern(RunContext& ctx, LogEntry& entry) {
  LogParseState& state = ctx.State<LogParseState>();
  std::vector<std::string_view>& groups = state.groups;
  if (!state.layout.pattern.Match(entry.line, groups)) {
    entry.rejectedByFormat = true;
    TraceMessage(ctx, 'p', "$lang_messages.MSG_REJECT_REGEXP_NOMATCH");
    return;
  }
  const std::vector<int>& fields = state.layout.fieldOfGroup;
  for (size_t i = 0; i < fields.size() && i < groups.size(); i++) {
    if (fields[i] == -1 || !groups[i].data() || entry.HasValue(fields[i])) continue;
    entry.StoreView(fields[i], groups[i]);
    TraceField(ctx, "$lang_messages.MSG_REGEX_LOG_FORMAT_FIELD", fields[i], groups[i]);
  }
}

// What a script has set stays.
static void StoreText(RunContext& ctx, LogEntry& entry, int field, std::string_view text) {
  if (field == -1 || entry.HasValue(field)) return;
  entry.StoreView(field, text);
  if (IsDebugOn(ctx, 'p'))
    DebugLine(ctx, 'p', "Setting log field ", GetLogFieldDef(ctx, field)->GetName(), " to ", text);
}

void LineParser::ParseColumns(RunContext& ctx, LogEntry& entry) {
  const LineLayout& layout = *entry.layout;
  ColumnCutter cutter(layout, entry.line, entry.texts);
  bool tracing = IsDebugOn(ctx, 'p');
  for (int i = 1; i < static_cast<int>(layout.columns.size()); i++) {
    std::string_view text = i == layout.userColumn ? cutter.NextUser() : cutter.Next();
    const LineColumn& column = layout.columns[i];
    if (tracing) {
      TraceMessage(ctx, 'p', "$lang_messages.MSG_GOT_LOG_TOKEN");
      DebugLine(ctx, 'p', " '", text, "' (index=", i, ")");
    }
    StoreText(ctx, entry, column.field, text);
    if (!column.words.empty()) StoreWords(ctx, entry, column, text);
  }
}

void LineParser::StoreWords(RunContext& ctx, LogEntry& entry, const LineColumn& column, std::string_view text) {
  size_t at = 0;
  for (int field : column.words) {
    while (at < text.size() && IsBlank(text[at])) at++;
    size_t start = at;
    while (at < text.size() && !IsBlank(text[at])) at++;
    StoreText(ctx, entry, field, text.substr(start, at - start));
  }
}

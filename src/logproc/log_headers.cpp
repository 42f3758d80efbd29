/*
 * Recognises the lines of a log that describe it, and applies what they say to the state that
 * later lines are read with. HandleHeaderLine tries the tests in a fixed order: column lines,
 * dates, then lines that are merely skipped. Dates from the different forms meet in SetGlobalDate.
 */
#include "logproc/log_headers.h"

#include <algorithm>
#include <cctype>

#include "foundation/debug_output.h"
#include "logparse/entries/collected_entries.h"
#include "logparse/entries/log_options.h"
#include "logparse/entries/log_parse_state.h"
#include "logparse/entries/parse_trace.h"
#include "logparse/formats/format_lines.h"
#include "logproc/log_run_state.h"

namespace {

// A profile whose fields are derived anew is read anew, and logs repeat their header at every restart of the server.
void DeriveFields(RunContext& ctx, LogRunState& run, std::string_view line, const char* kind) {
  if (line == run.lastHeader) return;
  run.lastHeader = line;
  DeriveFormatFromFieldsLine(ctx, run.lastHeader, kind);
}

// "--- Wednesday 03/01/24 ---"
bool ReadDashedDate(RunContext& ctx, std::string_view line) {
  // The shortest form has 4 + 6 + 1 + 8 + 4 = 23 characters, with "Monday" as the day. Six letters
  // are tested since no English weekday is shorter. In the example above the blank is at 13 and
  // the date begins at 14.
  bool dashed = line.size() >= 23 && line.starts_with("--- ") && line.ends_with(" ---") &&
                std::all_of(line.begin() + 4, line.begin() + 10, [](unsigned char c) { return std::isalpha(c); });
  size_t blank = dashed ? line.find(' ', 8) : std::string_view::npos;
  if (blank == std::string_view::npos) return false;
  SetGlobalDate(ctx, line.substr(blank + 1, 8));
  return true;
}

bool MatchGlobalDateLine(RunContext& ctx, LogRunState& run, std::string_view line) {
  if (!run.globalDate.IsValid() || !run.globalDate.Search(line, run.match)) return false;
  SetGlobalDate(ctx, run.match[1]);
  TraceMessage(ctx, 'p', "$lang_messages.MSG_GLOBAL_DATE_FOUND", {run.match[1]});
  return true;
}

}  // namespace

void SetGlobalDate(RunContext& ctx, std::string_view date) {
  ctx.State<LogParseState>().globalDate = date;
  ClearCollectedEntryDates(ctx);
}

bool HandleHeaderLine(RunContext& ctx, std::string_view line) {
  LogRunState& run = ctx.State<LogRunState>();
  // The tests below look at line[0]. Whether a blank line is data is left to the caller.
  if (line.empty()) return false;
  bool readsFormat = !GetLogFormatOptions(ctx).ignoreFormatLines;
  if (readsFormat) {
    // HandleLine has already counted this line, so 1 means the first one.
    if (const char* kind = FindFormatLineKind(line, run.isCsv && run.fileLines == 1)) {
      DeriveFields(ctx, run, line, kind);
      return true;
    }
    // There is no return here: the line goes on through the tests and is at the latest skipped as
    // a comment below. "#Date: 2024-03-01 10:00:00" gives "2024-03-01".
    if (line.starts_with("#Date: ")) SetGlobalDate(ctx, line.substr(7, 10));
    if (line.starts_with("#Start-Date:\t")) SetGlobalDate(ctx, line.substr(13, 10));
  }
  if (line[0] == '-' && ReadDashedDate(ctx, line)) return true;
  if (MatchGlobalDateLine(ctx, run, line)) return true;
  if (line.starts_with("!!")) {
    TraceMessage(ctx, 'l', "$lang_messages.MSG_SKIPPING_WEBSTAR_HEADER_LINE", {line});
    return true;
  }
  // When format lines are ignored, a line with '#' goes on as data; if it then proves unreadable,
  // RejectUnreadable counts it among the headers.
  if (line[0] != '#' || !readsFormat) return false;
  TraceMessage(ctx, 'l', "$lang_messages.MSG_SKIPPING_COMMENT_LINE", {line});
  return true;
}

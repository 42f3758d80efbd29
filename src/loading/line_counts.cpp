/*
 * Adds up the line counts and reports them for a profile. The report is left out if every line was
 * readable and no progress output is wanted. Without rejected lines a short text goes to the debug
 * stream; otherwise a sentence with the counts goes to the error output.
 */
#include "loading/line_counts.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "base/debug_output.h"
#include "config/messages.h"
#include "config/profile.h"
#include "tasks/task_state.h"

LineCounts& LineCounts::operator+=(const LineCounts& other) {
  // A new count has to be added to this list, or sums will lack it.
  for (auto count : {&LineCounts::lines, &LineCounts::accepted, &LineCounts::collected, &LineCounts::headers,
                     &LineCounts::rejectedByFormat, &LineCounts::rejectedByDate, &LineCounts::rejectedByFilter,
                     &LineCounts::unknown}) {
    this->*count += other.*count;
  }
  return *this;
}

void ReportLineCounts(Profile& profile, const LineCounts& counts) {
  RunContext& ctx = profile.GetContext();
  std::ostream* out = GetDebugStream(Debug::Progress);
  const uint64_t unreadable = counts.CountUnreadable();
  if (unreadable == 0 && !out) return;
  std::string text = GetMessageText(ctx, "$lang_messages.MSG_LINES_READ",
                                    {profile.GetName(), std::to_string(counts.lines), std::to_string(counts.accepted)});
  const bool isLineWaiting = ctx.State<TaskState>().unfinishedLogLines > 0;
  const std::string end = isLineWaiting ? " " + GetMessageText(ctx, "$lang_messages.MSG_LAST_LINE_WAITS") : "";
  // Here nothing is unreadable, so the check above has made sure that there is a stream.
  if (unreadable + counts.rejectedByFilter == 0) {
    if (!PrintsTable(ctx)) *out << text << end << std::endl;
    return;
  }
  const uint64_t unused = counts.headers + unreadable + counts.rejectedByFilter;
  // Filters may reject entries that no single line stands for.
  const uint64_t used = counts.lines - std::min(unused, counts.lines);
  const std::string dateColumn(profile.GetOption("log.format.date_column"));
  const struct {
    const char* message;
    uint64_t lines;
  } parts[] = {
      {"$lang_messages.MSG_LINES_USED", used},
      {"$lang_messages.MSG_LINES_HEADERS", counts.headers},
      {"$lang_messages.MSG_LINES_PASSED_OVER", counts.rejectedByFilter},
      {"$lang_messages.MSG_LINES_OF_OTHER_FORMATS", counts.rejectedByFormat},
      {dateColumn.empty() ? "$lang_messages.MSG_LINES_WITHOUT_DATE" : "$lang_messages.MSG_ROWS_WITHOUT_DATE",
       counts.rejectedByDate},
  };
  const char* divider = " ";
  for (const auto& part : parts) {
    // Parts without lines are left out, and the divider turns into a comma only after the first
    // one printed.
    if (part.lines == 0) continue;
    text += divider + GetMessageText(ctx, part.message, {std::to_string(part.lines), dateColumn});
    divider = ", ";
  }
  text += '.' + end;
  if (unreadable > 0) text += " " + GetMessageText(ctx, "$lang_messages.MSG_LINES_HINT");
  std::fprintf(stderr, "%s\n", text.c_str());
}

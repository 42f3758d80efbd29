/*
 * Handles the lines of a run one at a time and sees to it that an entry ends in the sink, in a
 * reject count, or waiting for more lines or a host name. The steps call each other in the order
 * CompleteLogEntry, FilterLogEntry, DisposeLogEntry, and an entry may enter at a later step when
 * it comes from the collected entries or the host lookups. Counters and the mark for a used line
 * are shared through LogRunState. Once an entry has been passed to a step, the caller must not
 * touch it again.
 */
#include <cstdio>
#include <string>

#include "config/process_state.h"
#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "logparse/entries/collected_entries.h"
#include "logparse/entries/log_filters.h"
#include "logparse/entries/log_options.h"
#include "logparse/entries/log_parse_state.h"
#include "logparse/entries/parse_trace.h"
#include "logproc/collected_expiry.h"
#include "logproc/log_headers.h"
#include "logproc/log_run_state.h"

// The road of one line: through the header tests, into an entry, past the filters, to the sink of the run.

namespace {

// "dd/Mmm/yyyy hh:mm:ss". 1970 is what broken clocks say.
bool IsUsableDateTime(std::string_view text) {
  // Tests the form alone: 0 stands for a digit, x for any character, the rest for itself.
  // "1/Mar/2024 10:00:00" has 19 characters instead of 20 and fails.
  constexpr std::string_view form = "00/xxx/0000 00:00:00";
  if (text.size() != form.size() || text.substr(7, 4) == "1970") return false;
  for (size_t i = 0; i < form.size(); i++) {
    bool fits = form[i] == 'x' || (form[i] == '0' ? text[i] >= '0' && text[i] <= '9' : text[i] == form[i]);
    if (!fits) return false;
  }
  return true;
}

void Reject(RunContext& ctx, LogEntry* entry, uint64_t& count) {
  count++;
  ReleaseLogEntry(ctx, entry);
}

// The line could not be read. Comments that the format does not know as such are no lost entries.
void RejectUnreadable(RunContext& ctx, LogEntry* entry, uint64_t& count) {
  // The conditional picks the counter itself, not its value, so Reject raises the chosen one. The
  // line is looked at before the entry is released.
  Reject(ctx, entry, entry->Line().starts_with('#') ? ctx.State<LogRunState>().counts.headers : count);
}

// Runs the filters, unless they have decided already. A rejected entry is gone afterwards.
bool PassesFilters(RunContext& ctx, LogEntry* entry) {
  // The result is kept in the entry, so the second call, from DisposeLogEntry, does not run the
  // filters again.
  if (entry->filterResult == FilterResult::None) entry->filterResult = ApplyLogFilters(ctx, *entry);
  if (entry->filterResult == FilterResult::Accept) return true;
  Reject(ctx, entry, ctx.State<LogRunState>().counts.rejectedByFilter);
  return false;
}

[[noreturn]] void ExitAtLine(RunContext& ctx, LogRunState& run) {
  run.sink->ReachSafePoint(ctx);
  std::printf("############## EXITING AT LINE %llu\n", static_cast<unsigned long long>(run.counts.lines));
  RaiseText(ctx, noErrorExit);
}

void HandleLine(RunContext& ctx, std::string_view line) {
  LogRunState& run = ctx.State<LogRunState>();
  LogParseState& parsing = ctx.State<LogParseState>();
  ResetTempStringPools(ctx);
  run.counts.lines++;
  if (run.exitLine != 0 && run.counts.lines > run.exitLine) ExitAtLine(ctx, run);
  run.fileLines++;
  parsing.lineCount++;
  int32_t lifespan = GetLogFormatOptions(ctx).collectedEntryLifespan;
  if (lifespan > 0 && parsing.lineCount % static_cast<uint32_t>(lifespan) == 0) FinishCollectedEntries(ctx, false);

  const LineLayout& layout = GetLineLayout(ctx);
  // With a preprocessor filter every line is data, and a script may look for blank lines.
  bool isData = layout.preprocessor ||
                (!HandleHeaderLine(ctx, line) && (!line.empty() || layout.method == LineLayout::Method::Script));
  if (!isData) {
    run.counts.headers++;
    return;
  }
  if (IsDebugOn(ctx, 'p')) {
    TraceMessage(ctx, 'p', "$lang_messages.MSG_PROCESSING_LINE");
    DebugLine(ctx, 'p', line);
  }
  LogEntry* entry = GetFreeLogEntry(ctx);
  entry->StartLine(ctx, line);
  // Must be cleared before the entry is handled, since the steps below set it and the warning
  // afterwards reads it.
  run.lineWasUsed = false;
  CompleteLogEntry(ctx, entry);
  if (!run.lineWasUsed && IsDebugOn(ctx, 'v')) {
    TraceMessage(ctx, 'v', "$lang_messages.MSG_UNMARKED_WARNING", {std::to_string(run.counts.lines), line});
  }
}

}  // namespace

void ProcessLogLine(RunContext& ctx, std::string_view line) {
  // Filters may put lines of their own in front of the next one.
  ConfigNode* insertions = ctx.processState.volatileNode->FindSubnode(ctx, "log_line_insertions");
  // The count is asked for anew each time, because handling an inserted line may insert more.
  // These lines pass through HandleLine like others and raise the line counts, too.
  while (insertions && insertions->GetSubnodeCount(ctx) > 0) {
    ConfigNode* first = insertions->GetSubnodeByNumber(ctx, 0);
    // Copied out because the node is deleted before the line is handled.
    std::string inserted = first->GetStringValue(ctx);
    insertions->DeleteSubnode(ctx, first);
    HandleLine(ctx, inserted);
  }
  HandleLine(ctx, line);
}

void CompleteLogEntry(RunContext& ctx, LogEntry* entry) {
  LineCounts& counts = ctx.State<LogRunState>().counts;
  // An entry that already has a result skips the steps up to the last filters.
  if (entry->filterResult == FilterResult::None) {
    if (ApplyPreprocessorFilter(ctx, *entry) == FilterResult::Reject) {
      return Reject(ctx, entry, counts.rejectedByFilter);
    }
    if (entry->IsRejectedByFormat(ctx)) return RejectUnreadable(ctx, entry, counts.rejectedByFormat);
    if (ApplyParsingFilters(ctx, *entry) == FilterResult::Reject) {
      // A line that the parsing filters reject after keeping something from it has served a
      // collected entry and is not lost.
      bool wasUsed = ctx.State<LogRunState>().lineWasUsed;
      return Reject(ctx, entry, wasUsed ? counts.collected : counts.rejectedByFilter);
    }
  }
  FilterLogEntry(ctx, entry);
}

void FilterLogEntry(RunContext& ctx, LogEntry* entry) {
  LogRunState& run = ctx.State<LogRunState>();
  if (entry->Layout().databaseHasDateTime) {
    std::string_view dateTime = entry->GetFieldValue(ctx, entry->Layout().numbers.dateTime);
    if (!IsUsableDateTime(dateTime)) {
      TraceMessage(ctx, 'p', "$lang_messages.MSG_REJECT_CORRUPT_DATETIME", {dateTime});
      return RejectUnreadable(ctx, entry, run.counts.rejectedByDate);
    }
  }
  const NetworkOptions& network = GetNetworkOptions(ctx);
  // Filters that test host names have to wait for the lookup; then they first run in
  // DisposeLogEntry.
  bool filtersWantNames = network.lookUpIpNumbers && network.lookUpIpNumbersBeforeFiltering;
  if (!filtersWantNames && !PassesFilters(ctx, entry)) return;
  run.lineWasUsed = true;
  if (network.lookUpIpNumbers) {
    // The lookups own the entry from here and pass it to DisposeLogEntry, perhaps within this very
    // call.
    run.lookups.Add(ctx, entry);
  } else {
    DisposeLogEntry(ctx, entry);
  }
}

void DisposeLogEntry(RunContext& ctx, LogEntry* entry) {
  if (!PassesFilters(ctx, entry)) return;
  LogRunState& run = ctx.State<LogRunState>();
  // Default values come after the filters, which therefore see the fields without them.
  entry->ApplyDefaultValues(ctx);
  run.sink->Add(ctx, *entry);
  run.counts.accepted++;
  ReleaseLogEntry(ctx, entry);
}

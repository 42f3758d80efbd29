#include <cstdio>
#include <string>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/log_dates.h"
#include "config/process_state.h"
#include "loading/log_run.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_filters.h"
#include "logs/entries/log_options.h"
#include "logs/entries/parse_trace.h"

// The road of one line: through the header tests, into an entry, past the filters, to the sink of the run.

namespace {

// 1970 is what broken clocks say.
bool IsUsableDateTime(std::string_view text) {
  return IsNormalizedDateTime(text) && text.substr(7, 4) != "1970";
}

}  // namespace

void LogRun::Reject(LogEntry* entry, uint64_t& count) {
  count++;
  entries.ReleaseLogEntry(entry);
}

// The line could not be read. Comments that the format does not know as such are no lost entries.
void LogRun::RejectUnreadable(LogEntry* entry, uint64_t& count) {
  Reject(entry, entry->Line().starts_with('#') ? counts.headers : count);
}

void LogRun::ProcessLogLine(std::string_view line) {
  // Filters may put lines of their own in front of the next one.
  if (!insertions.Get()) insertions = WeakNode(ctx.processState.volatileNode->FindSubnode("log_line_insertions"));
  for (ConfigNode* lines; (lines = insertions.Get()) && lines->GetSubnodeCount() > 0;) {
    ConfigNode* first = lines->GetSubnodeByNumber(0);
    std::string inserted = first->GetStringValue();
    lines->DeleteSubnode(first);
    HandleLine(inserted);
  }
  HandleLine(line);
}

void LogRun::HandleLine(std::string_view line) {
  counts.lines++;
  if (exitLine != 0 && counts.lines > exitLine) ExitAtLine();
  entries.lineCount++;
  int32_t lifespan = options.format.collectedEntryLifespan;
  if (lifespan > 0 && entries.lineCount % static_cast<uint32_t>(lifespan) == 0) FinishCollectedEntries(false);

  const LineLayout& layout = *GetLineLayout(profile);
  // With a preprocessor filter every line is data, and a script may look for blank lines.
  bool mayBeBlank = layout.format == LineFormat::Script;
  bool isData = layout.preprocessor.Get() || (!headers.Read(line) && (!line.empty() || mayBeBlank));
  if (!isData) {
    counts.headers++;
    return;
  }
  if (IsDebugOn(Debug::Parsing)) {
    TraceMessage(ctx, Debug::Parsing, "$lang_messages.MSG_PROCESSING_LINE");
    DebugLine(Debug::Parsing, line);
  }
  LogEntry* entry = entries.GetFreeLogEntry();
  entry->StartLine(line);
  if (TakeShortRoad(entry, EntryStage::Line)) return;
  entries.lineWasUsed = false;
  CompleteLogEntry(entry);
  HandOnAcceptedEntries();
  if (!entries.lineWasUsed && IsDebugOn(Debug::UnusedLines)) {
    TraceMessage(ctx, Debug::UnusedLines, "$lang_messages.MSG_UNMARKED_WARNING", {std::to_string(counts.lines), line});
  }
}

bool LogRun::TakeShortRoad(LogEntry* entry, EntryStage stage) {
  bool isTraced = IsDebugOn(Debug::Parsing) || IsDebugOn(Debug::Scripts) || IsDebugOn(Debug::UnusedLines);
  if (isTraced || !sink.AddKnown(*entry, stage)) return false;
  counts.accepted++;
  entries.ReleaseLogEntry(entry);
  return true;
}

void LogRun::ExitAtLine() {
  sink.ReachSafePoint();
  std::printf("############## EXITING AT LINE %llu\n", static_cast<unsigned long long>(counts.lines));
  throw EndOfRun();
}

void LogRun::CompleteLogEntry(LogEntry* entry) {
  if (ApplyPreprocessorFilter(*entry) == FilterResult::Reject) return Reject(entry, counts.rejectedByFilter);
  if (entry->IsRejectedByFormat()) return RejectUnreadable(entry, counts.rejectedByFormat);
  if (ApplyParsingFilters(*entry) == FilterResult::Reject) {
    return Reject(entry, entries.lineWasUsed ? counts.collected : counts.rejectedByFilter);
  }
  FilterLogEntry(entry);
}

// The filters that run on them may accept further ones.
void LogRun::HandOnAcceptedEntries() {
  while (!entries.accepted.empty()) {
    for (LogEntry* entry : std::exchange(entries.accepted, {})) FilterLogEntry(entry);
  }
}

void LogRun::FilterLogEntry(LogEntry* entry) {
  if (TakeShortRoad(entry, EntryStage::Fields)) return;
  if (!HasUsableDateTime(*entry)) return RejectUnreadable(entry, counts.rejectedByDate);
  const NetworkOptions& network = options.network;
  bool filtersWantNames = network.lookUpIpNumbers && network.lookUpIpNumbersBeforeFiltering;
  if (!filtersWantNames && !PassesFilters(entry)) return;
  entries.lineWasUsed = true;
  if (network.lookUpIpNumbers) {
    lookups.Add(entry);
  } else {
    DisposeLogEntry(entry);
  }
}

bool LogRun::HasUsableDateTime(LogEntry& entry) {
  if (!entry.Layout().databaseHasDateTime) return true;
  std::string_view dateTime = entry.GetFieldValue(entry.Layout().numbers.dateTime);
  if (IsUsableDateTime(dateTime)) return true;
  TraceMessage(ctx, Debug::Parsing, "$lang_messages.MSG_REJECT_CORRUPT_DATETIME", {dateTime});
  return false;
}

// Runs the filters, unless they have decided already. A rejected entry is gone afterwards.
bool LogRun::PassesFilters(LogEntry* entry) {
  if (entry->filterResult == FilterResult::Accept) return true;
  entry->filterResult = ApplyLogFilters(*entry);
  // They may have set another date.
  const bool isRejected = entry->filterResult == FilterResult::Reject;
  if (!isRejected && HasUsableDateTime(*entry)) return true;
  Reject(entry, isRejected ? counts.rejectedByFilter : counts.rejectedByDate);
  return false;
}

void LogRun::DisposeLogEntry(LogEntry* entry) {
  if (!PassesFilters(entry)) return;
  sink.Add(*entry);
  counts.accepted++;
  entries.ReleaseLogEntry(entry);
}

// Ends the wait of collected entries that no line has touched for the lifespan of the format, or of all of them at the
// end of the log data. By the option "discard_expired_entries" they are dropped, else they count as complete.
void LogRun::FinishCollectedEntries(bool all) {
  uint32_t lifespan = all ? 0 : static_cast<uint32_t>(options.format.collectedEntryLifespan) + 1;
  for (const std::string& key : entries.GetUntouchedKeys(lifespan)) {
    // The filters that ran on the entries before may have taken this one.
    LogEntry* entry = entries.LookUpCollectedEntry(key, true);
    if (!entry) continue;
    if (options.format.discardExpiredEntries) {
      entries.ReleaseLogEntry(entry);
    } else {
      FilterLogEntry(entry);
    }
  }
}

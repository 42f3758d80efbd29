#include "loading/log_run.h"

#include <algorithm>
#include <cstdio>
#include <set>
#include <string>
#include <utility>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/log_dates.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_filters.h"
#include "logs/entries/log_options.h"
#include "logs/entries/parse_trace.h"
#include "logs/formats/format_detection.h"
#include "tasks/task_progress.h"

namespace {

// Mistakes in the fields that would spoil a whole database.
void CheckFields(Profile& profile) {
  const LogFieldSet& logFields = profile.GetLogFields();
  int pages = 0;
  for (size_t i = 0; i < logFields.GetNumFields(); i++) pages += logFields.GetField(i).GetType() == LogFieldType::Page;
  if (pages > 1) throw Error("$lang_messages.ERROR_MULTIPLE_PAGE_FIELDS");

  const DatabaseFieldSet& databaseFields = profile.GetDatabaseFields();
  std::set<std::string> names, tables;  // those of texts have tables, whose names are in small letters
  for (size_t i = 0; i < databaseFields.GetNumFields(); i++) {
    const DatabaseFieldDef& field = databaseFields.GetField(i);
    const std::string name = field.GetName();
    const bool isNew = names.insert(name).second && (!field.HasItemNums() || tables.insert(ToLowerASCII(name)).second);
    if (!isNew) throw Error("$lang_messages.ERROR_DUPLICATE_DATABASE_FIELD", {name});
  }
}

// Reports tell fields apart by the names that the language module gives them.
void CheckFieldLabels(RunContext& ctx) {
  constexpr const char* pairs[][2] = {{"date", "day of year"}, {"time", "hour of day"}};
  for (auto [field, other] : pairs) {
    if (!(GetNodeValueOrName(ctx, sstring("FIELD_NAME_") + field) ==
          GetNodeValueOrName(ctx, sstring("FIELD_NAME_") + other))) {
      continue;
    }
    throw PlainError("The \"" + sstring(field) + "\" field name is the same as the \"" + other +
                     "\" field name, in the language module-- that is not allowed.  Give them different names there, "
                     "or install the latest version of the language module");
  }
}

// 1970 is what broken clocks say.
bool IsUsableDateTime(std::string_view text) {
  return IsNormalizedDateTime(text) && text.substr(7, 4) != "1970";
}

}  // namespace

LogRun::LogRun(Profile& profile, EntrySink& sink)
    : ctx(profile.GetContext()),
      profile(profile),
      sink(sink),
      options(profile.Prepared<LogOptions>()),
      entries(profile),
      headers(entries),
      lookups(profile, [this](LogEntry* entry) { GiveToSink(entry); }),
      cutter(options.format) {
  CheckFields(profile);
  CheckFieldLabels(ctx);
  ConfigNode* volatileNode = ctx.processState.volatileNode;
  ConfigNode* exitOption = volatileNode->FindSubnode("exit_at_line_number");
  exitLine = exitOption ? exitOption->GetUint64Value() : 0;
  const std::string_view expression = profile.GetOption("log.format.autodetect_regular_expression");
  if (!expression.empty() && !SharesLog(profile.GetNode())) linesOfFormat = Regexp(expression);
  // For the scripts of the profile.
  SetNodeString(volatileNode, "database_directory", profile.GetDatabaseDirectory());
  SetNodeString(volatileNode, "log_line_insertions", "");
  RunProfileScript("log.filter_initialization");
  RunProfileScript("log.filter_initialization_syslog");
  sink.RestoreCollectedEntries(entries);
}

// Script text of the profile that runs once, before the first line or after the last one.
void LogRun::RunProfileScript(const char* path) {
  ConfigNode* script = profile.GetNode()->GetSubnodeByPath(path);
  if (script) RunLogScript(profile, script);
}

void LogRun::BeginLogFile(std::string_view pathname, std::string_view skippedBeginning) {
  entries.logPathname = pathname;
  headers.BeginFile(pathname);
  if (GetLineLayout(profile)->preprocessor.Get()) return;  // no line is a header then
  std::string text(skippedBeginning);
  char* at = text.data();
  std::string_view line;
  while (cutter.Next(at, text.data() + text.size(), false, line)) headers.Read(line, false);
}

size_t LogRun::HandleText(std::vector<char>& text, size_t size, bool last) {
  char* at = text.data();
  char* end = at + size;
  std::string_view line;
  while (cutter.Next(at, end, last, line)) HandleLine(line);
  std::copy(at, end, text.data());
  return static_cast<size_t>(end - at);
}

void LogRun::HandleLine(std::string_view line) {
  HandleInsertions();
  HandleOneLine(line);
}

// Filters may put lines of their own in front of the next one, or behind the last one.
void LogRun::HandleInsertions() {
  if (!insertions.Get()) insertions = WeakNode(ctx.processState.volatileNode->FindSubnode("log_line_insertions"));
  for (ConfigNode* lines; (lines = insertions.Get()) && lines->GetSubnodeCount() > 0;) {
    ConfigNode* first = lines->GetSubnodeByNumber(0);
    std::string inserted = first->GetStringValue();
    lines->DeleteSubnode(first);
    HandleOneLine(inserted);
  }
}

void LogRun::HandleOneLine(std::string_view line) {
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
  ReadEntry(entry);
  FilterAcceptedEntries();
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

void LogRun::ReadEntry(LogEntry* entry) {
  if (ApplyPreprocessorFilter(*entry) == FilterResult::Reject) return Reject(entry, counts.rejectedByFilter);
  if (entry->IsRejectedByFormat()) return RejectUnreadable(entry, counts.rejectedByFormat);
  if (ApplyParsingFilters(*entry) == FilterResult::Reject) return RejectByParser(entry);
  FilterEntry(entry);
}

void LogRun::FilterEntry(LogEntry* entry) {
  if (TakeShortRoad(entry, EntryStage::Fields)) return;
  if (!HasUsableDateTime(*entry)) return RejectUnreadable(entry, counts.rejectedByDate);
  const NetworkOptions& network = options.network;
  bool filtersWantNames = network.lookUpIpNumbers && network.lookUpIpNumbersBeforeFiltering;
  if (!filtersWantNames && !PassesFilters(entry)) return;
  entries.lineWasUsed = true;
  if (network.lookUpIpNumbers) {
    lookups.Add(entry);
  } else {
    GiveToSink(entry);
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

void LogRun::GiveToSink(LogEntry* entry) {
  if (!PassesFilters(entry)) return;
  sink.Add(*entry);
  counts.accepted++;
  linesOfFormat = {};
  entries.ReleaseLogEntry(entry);
}

void LogRun::Reject(LogEntry* entry, uint64_t& count) {
  count++;
  entries.ReleaseLogEntry(entry);
}

// The script may have kept something of the line. If it has not, the log may have become one of another format.
void LogRun::RejectByParser(LogEntry* entry) {
  if (entries.lineWasUsed) return Reject(entry, counts.collected);
  if (linesOfFormat.IsValid() && !linesOfFormat.Matches(entry->Line())) counts.unknown++;
  Reject(entry, counts.rejectedByFilter);
}

// The line could not be read. Comments that the format does not know as such are no lost entries.
void LogRun::RejectUnreadable(LogEntry* entry, uint64_t& count) {
  Reject(entry, entry->Line().starts_with('#') ? counts.headers : count);
}

// The filters that run on them may accept further ones.
void LogRun::FilterAcceptedEntries() {
  while (!entries.accepted.empty()) {
    for (LogEntry* entry : std::exchange(entries.accepted, {})) FilterEntry(entry);
  }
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
      FilterEntry(entry);
    }
  }
}

void LogRun::ReachSafePoint() {
  ReportLines();
  lookups.Service();
  sink.ReachSafePoint();
}

LineCounts LogRun::FinishLogProcessing() {
  HandleInsertions();
  RunProfileScript("log.filter_finalization");
  FilterAcceptedEntries();
  // Without a lifespan they would pile up.
  if (options.format.discardExpiredEntries && options.format.collectedEntryLifespan > 0)
    sink.KeepCollectedEntries(entries);
  FinishCollectedEntries(true);
  lookups.Finish();
  FilterAcceptedEntries();
  lookups.Finish();
  return TakeCounts();
}

LineCounts LogRun::TakeCounts() {
  ReportLines();
  reportedLines = 0;
  return std::exchange(counts, {});
}

void LogRun::ReportLines() {
  if (TaskProgress* progress = FindTaskProgress(ctx)) progress->AddLogLines(counts.lines - reportedLines);
  reportedLines = counts.lines;
}

void LogRun::ExitAtLine() {
  sink.ReachSafePoint();
  std::printf("############## EXITING AT LINE %llu\n", static_cast<unsigned long long>(counts.lines));
  throw EndOfRun();
}

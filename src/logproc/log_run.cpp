/*
 * Drives a whole run, from the log sources of a profile to the final line counts.
 * ReadAllLogSources sets up a LogRun, then for each file calls BeginLogFile and lets LineReader
 * cut the blocks of data into lines for it. After each block the run reaches a safe point, where
 * progress, host lookups and the sink are served. FinishLogProcessing has to come after the last
 * line, since entries may still be waiting then.
 */
#include "logproc/log_run.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "config/language.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "fields/database_fields.h"
#include "fields/profile.h"
#include "foundation/errors.h"
#include "logparse/entries/line_layout.h"
#include "logparse/entries/log_filters.h"
#include "logparse/entries/log_options.h"
#include "logproc/line_cutter.h"
#include "logsource/log_data_reader.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

namespace {

// Mistakes in the fields that would spoil a whole database.
void CheckFields(RunContext& ctx, Profile& profile) {
  const LogFieldSet& logFields = profile.GetLogFields(ctx);
  int pages = 0;
  for (size_t i = 0; i < logFields.GetNumFields(); i++) pages += logFields.GetField(i).GetType() == LogFieldType::Page;
  if (pages > 1) RaiseMessage(ctx, "$lang_messages.ERROR_MULTIPLE_PAGE_FIELDS");

  const DatabaseFieldSet& databaseFields = profile.GetDatabaseFields(ctx);
  std::set<std::string_view> names;
  for (size_t i = 0; i < databaseFields.GetNumFields(); i++) {
    const char* name = databaseFields.GetField(i).GetName();
    // The set compares the text of the names, not the pointers, and insert returns false as its
    // second value for a repeated one.
    if (!names.insert(name).second) RaiseMessage(ctx, "$lang_messages.ERROR_DUPLICATE_DATABASE_FIELD", {name});
  }
}

// Reports tell fields apart by the names that the language module gives them.
void CheckFieldLabels(RunContext& ctx) {
  constexpr const char* pairs[][2] = {{"date", "day of year"}, {"time", "hour of day"}};
  for (auto [field, other] : pairs) {
    // Only the two labels within a pair are compared; a clash between other fields is not noticed
    // here.
    if (!(GetNodeValueOrName(ctx, sstring("FIELD_NAME_") + field) ==
          GetNodeValueOrName(ctx, sstring("FIELD_NAME_") + other))) {
      continue;
    }
    RaiseText(ctx, "The \"" + sstring(field) + "\" field name is the same as the \"" + other +
                       "\" field name, in the language module-- that is not allowed.  Give them different names there, "
                       "or install the latest version of the language module");
  }
}

// The text of the log files, cut into lines. What a block begins and does not end waits for the next one.
class LineReader {
 public:
  LineReader(RunContext& ctx, const LogOptions& options, LogDataReader& data, LogRun& run)
      : data(data), run(run), cutter(ctx, options.format) {
    int64_t size = options.processing.readBlockSize;
    // A size of 0 or less means the usual 256 KB. Others are brought into range: 1000 becomes
    // 4096, and 5000000 becomes 1048576.
    blockSize = static_cast<size_t>(size > 0 ? std::clamp(size, smallestBlock, largestBlock) : usualBlock);
  }

  void ReadFile() {
    // The rest of a former file whose last line was left must not be joined to the beginning of
    // this one.
    waiting = 0;
    for (;;) {
      // Makes room for a full block behind the waiting bytes, so a line longer than a block grows
      // from read to read until its end arrives. With 5000 bytes waiting and blocks of 4096, the
      // buffer needs 9096.
      buffer.resize(std::max(buffer.size(), waiting + blockSize));
      size_t n = data.Read(buffer.data() + waiting, blockSize);
      if (n == 0) break;
      bytes += n;
      ProcessLines(waiting + n, false);
      // ProcessLines has just set the waiting bytes anew: they were read, but belong to a line
      // that is not handled yet.
      data.MarkProcessed(waiting);
      run.ReachSafePoint();
    }
    // The last line of a file may lack its end.
    if (waiting > 0 && !data.LeavesLastLine()) {
      // The flag tells the cutter that no more text follows, so that it gives out the rest as a
      // line.
      ProcessLines(waiting, true);
      data.MarkProcessed(0);
    }
  }

  uint64_t GetBytes() const { return bytes; }

 private:
  static constexpr int64_t smallestBlock = 4 << 10;
  static constexpr int64_t usualBlock = 256 << 10;
  static constexpr int64_t largestBlock = 1 << 20;

  void ProcessLines(size_t size, bool last) {
    char* at = buffer.data();
    char* end = at + size;
    std::string_view line;
    while (cutter.Next(at, end, last, line)) run.ProcessLogLine(line);
    // The cutter has moved the start past the whole lines. If 100 bytes hold lines up to byte 90,
    // the last 10 move to the front and the next read goes in behind them. The move has to wait
    // until the lines are handled, as it overwrites their text.
    waiting = static_cast<size_t>(end - at);
    std::copy(at, end, buffer.data());
  }

  LogDataReader& data;
  LogRun& run;
  LineCutter cutter;
  size_t blockSize;
  std::vector<char> buffer;
  size_t waiting = 0;  // bytes at the front of the buffer that are no whole line yet
  uint64_t bytes = 0;
};

}  // namespace

void EntrySink::ReachSafePoint(RunContext& ctx) {
  StopIfCancelled(ctx);
}

void ReportMissingLines(RunContext& ctx, const LineCounts& counts) {
  // Headers and collected lines are left out of the sum, since no entry was lost with them.
  uint64_t missing = counts.rejectedByFormat + counts.rejectedByDate + counts.rejectedByFilter;
  if (missing == 0) return;
  ReportWarning(ctx, "$lang_messages.MSG_LINES_WITHOUT_ENTRY",
                {std::to_string(missing), std::to_string(counts.lines), std::to_string(counts.rejectedByFormat),
                 std::to_string(counts.rejectedByDate), std::to_string(counts.rejectedByFilter)});
}

LogRun::LogRun(RunContext& ctx, Profile& profile, EntrySink& sink)
    : ctx(ctx),
      profile(profile),
      sink(sink),
      options(profile.Prepared<LogOptions>(ctx)),
      entries(ctx, profile),
      headers(ctx, entries),
      lookups(ctx, profile, [this](LogEntry* entry) { DisposeLogEntry(entry); }) {
  // This callback and the one for the lookups hold the address of the run, so a LogRun must stay
  // where it was built.
  entries.completeLogEntry = [this](LogEntry* entry) { CompleteLogEntry(entry); };
  CheckFields(ctx, profile);
  CheckFieldLabels(ctx);
  ConfigNode* volatileNode = ctx.processState.volatileNode;
  ConfigNode* exitOption = volatileNode->FindSubnode(ctx, "exit_at_line_number");
  // 0 means that no line ends the run early.
  exitLine = exitOption ? exitOption->GetUint64Value(ctx) : 0;
  // For the scripts of the profile.
  SetNodeString(ctx, volatileNode, "database_directory", profile.GetDatabaseDirectory(ctx));
  // Set before the scripts below run, because they may already use these nodes.
  SetNodeString(ctx, volatileNode, "log_line_insertions", "");
  RunProfileScript("log.filter_initialization");
  RunProfileScript("log.filter_initialization_syslog");
}

// Script text of the profile that runs once, before the first line or after the last one.
void LogRun::RunProfileScript(const char* path) {
  ConfigNode* script = profile.GetNode()->GetSubnodeByPath(ctx, path);
  if (script) RunLogScript(ctx, profile, script);
}

void LogRun::BeginLogFile(std::string_view pathname, std::string_view skippedBeginning) {
  entries.logPathname = pathname;
  headers.BeginFile(pathname);
  // The beginning of a file that is not processed again may still hold the column names and the
  // date for the lines that follow. Its lines go only to the headers: they give no entries and are
  // not counted. A line cut off at its end is left out.
  if (GetLineLayout(ctx, profile)->preprocessor.Get()) return;  // no line is a header then
  LineCutter cutter(ctx, options.format);
  std::string text(skippedBeginning);
  char* at = text.data();
  std::string_view line;
  while (cutter.Next(at, text.data() + text.size(), false, line)) headers.Read(line);
}

void LogRun::ReportLines() {
  // Only the growth is passed on: with 5000 lines now and 3000 reported before, 2000 are added.
  if (TaskProgress* progress = FindTaskProgress(ctx)) progress->AddLogLines(counts.lines - reportedLines);
  reportedLines = counts.lines;
}

void LogRun::ReachSafePoint() {
  ReportLines();
  // Before the sink, so that entries whose answers have arrived reach it in time for its safe
  // point.
  lookups.Service();
  sink.ReachSafePoint(ctx);
}

LineCounts LogRun::FinishLogProcessing() {
  // The order matters. The script runs while collected entries still wait; finishing those may
  // start new host lookups, so the lookups are finished after them. The counts are complete only
  // then, as an entry is counted when it is disposed of.
  RunProfileScript("log.filter_finalization");
  FinishCollectedEntries(true);
  lookups.Finish();
  ReportLines();
  return counts;
}

LineCounts ReadAllLogSources(RunContext& ctx, Profile& profile, EntrySink& sink, ReadMode mode) {
  LogRun run(ctx, profile, sink);
  ConfigNode* sources = profile.GetNode()->GetSubnodeByPath(ctx, "log.source", IfMissing::Raise);
  auto source = CreateLogSourcesFromNode(ctx, sources, mode);
  // The source calls back into the run, also while it has no data to give. The run is declared
  // first and therefore still exists when the local source goes.
  source->whenIdle = [&run] { run.ReachSafePoint(); };

  LogDataReader data(ctx, *source);
  LineReader reader(ctx, profile.Prepared<LogOptions>(ctx), data, run);
  while (data.NextFile()) {
    run.BeginLogFile(source->GetTypeName(), data.GetSkippedBeginning());
    reader.ReadFile();
  }
  // A run that asks only for new data may well find none. In the other mode an empty source is an
  // error unless the profile allows it, and it is raised before the finishing steps run. The bytes
  // are summed over the files, so a single empty file does no harm.
  bool mayBeEmpty = mode == ReadMode::New || profile.GetOptionBool(ctx, "log.processing.allow_empty_log_source", false);
  if (reader.GetBytes() == 0 && !mayBeEmpty) {
    RaiseMessage(ctx, "$lang_messages.ERROR_NO_DATA_IN_LOG_SOURCE", {source->GetReadingMessage(ctx)});
  }

  LineCounts counts = run.FinishLogProcessing();
  ctx.State<TaskState>().logEntriesAccepted = counts.accepted;
  ctx.State<TaskState>().logSourceDescription = source->GetReadingMessage(ctx);
  return counts;
}

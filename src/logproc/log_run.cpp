#include "logproc/log_run.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "config/language.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "fields/database_fields.h"
#include "fields/database_info.h"
#include "fields/log_fields.h"
#include "foundation/errors.h"
#include "logparse/entries/line_layout.h"
#include "logparse/entries/log_entry.h"
#include "logparse/entries/log_options.h"
#include "logparse/entries/log_parse_state.h"
#include "logproc/collected_expiry.h"
#include "logproc/line_cutter.h"
#include "logproc/log_headers.h"
#include "logproc/log_run_state.h"
#include "logsource/log_data_reader.h"
#include "script/interp/evaluate.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

namespace {

// Mistakes in the fields that would spoil a whole database.
void CheckFields(RunContext& ctx) {
  int pages = 0;
  for (unsigned i = 0; i < GetNumLogFields(ctx); i++) pages += GetLogFieldDef(ctx, i)->GetType() == LogFieldType::Page;
  if (pages > 1) RaiseMessage(ctx, "$lang_messages.ERROR_MULTIPLE_PAGE_FIELDS");

  std::set<std::string_view> names;
  for (unsigned i = 0; i < GetNumDatabaseFields(ctx); i++) {
    const char* name = GetDatabaseFieldDef(ctx, i)->GetName();
    if (!names.insert(name).second) RaiseMessage(ctx, "$lang_messages.ERROR_DUPLICATE_DATABASE_FIELD", {name});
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
    RaiseText(ctx, "The \"" + sstring(field) + "\" field name is the same as the \"" + other +
                       "\" field name, in the language module-- that is not allowed.  Give them different names there, "
                       "or install the latest version of the language module");
  }
}

Regexp CompileOption(RunContext& ctx, const char* path) {
  std::string_view expression = GetOption(ctx, path, "");
  return expression.empty() ? Regexp() : CompileRegexp(ctx, expression);
}

// Script text of the profile that runs once, before the first line or after the last one.
void RunProfileScript(RunContext& ctx, const char* path) {
  ConfigNode* script = ctx.processState.profile->GetSubnodeByPath(ctx, path);
  if (!script) return;
  ctx.nextFlag = ctx.lastFlag = ctx.returnFlag = false;
  GetCompiledCode(ctx, script, FieldNames::Log);
}

// The text of the log files, cut into lines. What a block begins and does not end waits for the next one.
class LineReader {
 public:
  LineReader(RunContext& ctx, LogDataReader& data) : ctx(ctx), data(data), cutter(ctx) {
    int64_t size = GetLogProcessingOptions(ctx).readBlockSize;
    blockSize = static_cast<size_t>(size > 0 ? std::clamp(size, smallestBlock, largestBlock) : usualBlock);
  }

  // Between two blocks, `atSafePoint` is called.
  template <class Function>
  void ReadFile(Function atSafePoint) {
    waiting = 0;
    for (;;) {
      buffer.resize(std::max(buffer.size(), waiting + blockSize));
      size_t n = data.Read(buffer.data() + waiting, blockSize);
      if (n == 0) break;
      bytes += n;
      ProcessLines(waiting + n, false);
      data.MarkProcessed(waiting);
      atSafePoint();
    }
    // The last line of a file may lack its end.
    if (waiting > 0 && !data.LeavesLastLine()) {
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
    while (cutter.Next(at, end, last, line)) ProcessLogLine(ctx, line);
    waiting = static_cast<size_t>(end - at);
    std::copy(at, end, buffer.data());
  }

  RunContext& ctx;
  LogDataReader& data;
  LineCutter cutter;
  size_t blockSize;
  std::vector<char> buffer;
  size_t waiting = 0;  // bytes at the front of the buffer that are no whole line yet
  uint64_t bytes = 0;
};

// The lines of a file that an earlier run has read may say what the columns of the others are.
void ReadSkippedHeaders(RunContext& ctx, std::string_view beginning) {
  if (GetLineLayout(ctx).preprocessor) return;  // no line is a header then
  LineCutter cutter(ctx);
  std::string text(beginning);
  char* at = text.data();
  std::string_view line;
  while (cutter.Next(at, text.data() + text.size(), false, line)) {
    ctx.State<LogRunState>().fileLines++;
    HandleHeaderLine(ctx, line);
  }
}

}  // namespace

void EntrySink::ReachSafePoint(RunContext& ctx) {
  StopIfCancelled(ctx);
}

void SetUpLogProcessing(RunContext& ctx, EntrySink& sink) {
  LogRunState& run = ctx.State<LogRunState>();
  run = LogRunState(ctx);
  run.sink = &sink;
  CheckFields(ctx);
  CheckFieldLabels(ctx);
  run.isCsv = ToLowerASCII(GetOption(ctx, "log.miscellaneous.log_data_type", "")) == "csv";
  run.globalDate = CompileOption(ctx, "log.format.global_date_regular_expression");
  run.globalDateFilename = CompileOption(ctx, "log.format.global_date_filename_regular_expression");
  ConfigNode* exitLine = ctx.processState.volatileNode->FindSubnode(ctx, "exit_at_line_number");
  run.exitLine = exitLine ? exitLine->GetUint64Value(ctx) : 0;
  // For the scripts of the profile.
  SetNodeString(ctx, ctx.processState.volatileNode, "database_directory", GetDatabaseDirectory(ctx));
  SetNodeString(ctx, ctx.processState.volatileNode, "log_line_insertions", "");
  RunProfileScript(ctx, "log.filter_initialization");
  RunProfileScript(ctx, "log.filter_initialization_syslog");
}

void BeginLogFile(RunContext& ctx, std::string_view pathname) {
  LogRunState& run = ctx.State<LogRunState>();
  run.fileLines = 0;
  ctx.State<LogParseState>().logPathname = pathname;
  if (run.globalDateFilename.IsValid() && run.globalDateFilename.Search(pathname, run.match)) {
    SetGlobalDate(ctx, run.match[1]);
  }
}

LineCounts FinishLogProcessing(RunContext& ctx) {
  RunProfileScript(ctx, "log.filter_finalization");
  FinishCollectedEntries(ctx, true);
  ctx.State<LogRunState>().lookups.Finish(ctx);
  return ctx.State<LogRunState>().counts;
}

LineCounts ReadAllLogSources(RunContext& ctx, EntrySink& sink, ReadMode mode) {
  SetUpLogProcessing(ctx, sink);
  ConfigNode* sources = ctx.processState.profile->GetSubnodeByPath(ctx, "log.source", IfMissing::Raise);
  auto source = CreateLogSourcesFromNode(ctx, sources, mode);
  TaskProgress* progress = FindTaskProgress(ctx);
  auto reachSafePoint = [&] {
    ctx.State<LogRunState>().lookups.Service(ctx);
    sink.ReachSafePoint(ctx);
    if (progress) progress->AddLogLines(ctx.State<LogRunState>().counts.lines - progress->GetLogLines());
  };
  source->whenIdle = reachSafePoint;

  LogDataReader data(ctx, *source);
  LineReader reader(ctx, data);
  while (data.NextFile()) {
    BeginLogFile(ctx, source->GetTypeName());
    ReadSkippedHeaders(ctx, data.GetSkippedBeginning());
    reader.ReadFile(reachSafePoint);
  }
  bool mayBeEmpty = mode == ReadMode::New || GetOptionBool(ctx, "log.processing.allow_empty_log_source", false);
  if (reader.GetBytes() == 0 && !mayBeEmpty) {
    RaiseMessage(ctx, "$lang_messages.ERROR_NO_DATA_IN_LOG_SOURCE", {source->GetReadingMessage(ctx)});
  }

  LineCounts counts = FinishLogProcessing(ctx);
  ctx.State<TaskState>().logEntriesAccepted = counts.accepted;
  ctx.State<TaskState>().logSourceDescription = source->GetReadingMessage(ctx);
  return counts;
}

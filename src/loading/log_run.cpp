#include "loading/log_run.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include "base/errors.h"
#include "config/database_fields.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "logs/entries/line_layout.h"
#include "logs/entries/log_filters.h"
#include "logs/entries/log_options.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

namespace {

// Mistakes in the fields that would spoil a whole database.
void CheckFields(Profile& profile) {
  const LogFieldSet& logFields = profile.GetLogFields();
  int pages = 0;
  for (size_t i = 0; i < logFields.GetNumFields(); i++) pages += logFields.GetField(i).GetType() == LogFieldType::Page;
  if (pages > 1) throw Error("$lang_messages.ERROR_MULTIPLE_PAGE_FIELDS");

  const DatabaseFieldSet& databaseFields = profile.GetDatabaseFields();
  std::set<std::string_view> names;
  for (size_t i = 0; i < databaseFields.GetNumFields(); i++) {
    const char* name = databaseFields.GetField(i).GetName();
    if (!names.insert(name).second) throw Error("$lang_messages.ERROR_DUPLICATE_DATABASE_FIELD", {name});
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

}  // namespace

void EntrySink::ReachSafePoint() {
  StopIfCancelled();
}

LogRun::LogRun(Profile& profile, EntrySink& sink)
    : ctx(profile.GetContext()),
      profile(profile),
      sink(sink),
      options(profile.Prepared<LogOptions>()),
      entries(profile),
      headers(entries),
      lookups(profile, [this](LogEntry* entry) { DisposeLogEntry(entry); }),
      cutter(options.format) {
  CheckFields(profile);
  CheckFieldLabels(ctx);
  ConfigNode* volatileNode = ctx.processState.volatileNode;
  ConfigNode* exitOption = volatileNode->FindSubnode("exit_at_line_number");
  exitLine = exitOption ? exitOption->GetUint64Value() : 0;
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
  while (cutter.Next(at, text.data() + text.size(), false, line)) headers.Read(line);
}

size_t LogRun::HandleText(std::vector<char>& text, size_t size, bool last) {
  char* at = text.data();
  char* end = at + size;
  std::string_view line;
  while (cutter.Next(at, end, last, line)) ProcessLogLine(line);
  std::copy(at, end, text.data());
  return static_cast<size_t>(end - at);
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

void LogRun::ReachSafePoint() {
  ReportLines();
  lookups.Service();
  sink.ReachSafePoint();
}

LineCounts LogRun::FinishLogProcessing() {
  RunProfileScript("log.filter_finalization");
  HandOnAcceptedEntries();
  // Without a lifespan they would pile up.
  if (options.format.discardExpiredEntries && options.format.collectedEntryLifespan > 0)
    sink.KeepCollectedEntries(entries);
  FinishCollectedEntries(true);
  lookups.Finish();
  HandOnAcceptedEntries();
  lookups.Finish();
  return TakeCounts();
}

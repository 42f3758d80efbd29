#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "config/weak_node.h"
#include "loading/entry_sink.h"
#include "loading/header_lines.h"
#include "loading/host_lookups.h"
#include "loading/line_cutter.h"
#include "loading/line_handler.h"
#include "logs/entries/log_entries.h"

struct LogOptions;

// A log-processing run: lines of log data in, accepted entries out. The road of a line:
//
//   HandleOneLine   leaves out header lines, and gives the line an entry
//   ReadEntry       reads its fields
//   FilterEntry     runs the filters of the profile, and lets host names be looked up
//   GiveToSink      the end; then the entry serves another line
//
// Scripts may put entries together from several lines, which then join the road at FilterEntry.
class LogRun : public LineHandler {
 public:
  // Checks the profile and runs the scripts that it has for the beginning.
  LogRun(Profile& profile, EntrySink& sink);
  LogRun(const LogRun&) = delete;
  LogRun& operator=(const LogRun&) = delete;

  void BeginLogFile(std::string_view pathname, std::string_view skippedBeginning = "") override;
  void SetLatestTime(int64_t time) override { entries.SetLatestTime(time); }
  size_t HandleText(std::vector<char>& text, size_t size, bool last) override;
  // Also handles lines that filters have put in front of it.
  void HandleLine(std::string_view line);
  // Looks for host names that have arrived, and lets the sink do what it has to do.
  void ReachSafePoint() override;
  // Waits for the entries that still lack lines or host names.
  LineCounts FinishLogProcessing() override;
  // What became of the lines since the last call.
  LineCounts TakeCounts();

 private:
  void HandleInsertions();
  void HandleOneLine(std::string_view line);
  // Whether the sink knew what becomes of the entry, whose road ends here.
  bool TakeShortRoad(LogEntry* entry, EntryStage stage);
  void ReadEntry(LogEntry* entry);
  void FilterEntry(LogEntry* entry);
  void GiveToSink(LogEntry* entry);
  bool HasUsableDateTime(LogEntry& entry);
  bool PassesFilters(LogEntry* entry);
  void Reject(LogEntry* entry, uint64_t& count);
  void RejectByParser(LogEntry* entry);
  void RejectUnreadable(LogEntry* entry, uint64_t& count);
  void FinishCollectedEntries(bool all);
  void FilterAcceptedEntries();
  void RunProfileScript(const char* path);
  void ReportLines();
  [[noreturn]] void ExitAtLine();

  RunContext& ctx;
  Profile& profile;
  EntrySink& sink;
  const LogOptions& options;
  LogEntries entries;
  HeaderLines headers;
  HostLookups lookups;
  LineCutter cutter;
  LineCounts counts;
  Regexp linesOfFormat;        // while no entry has come: what tells them from others; not valid where nobody knows
  WeakNode insertions;         // lines that filters want to have read next
  uint64_t reportedLines = 0;  // that the progress of the task counts already
  uint64_t exitLine = 0;       // the run ends behind this line, for the search for faults; 0: it reads all
};

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "config/config_node.h"
#include "loading/header_lines.h"
#include "loading/host_lookups.h"
#include "loading/line_counts.h"
#include "loading/line_cutter.h"
#include "logs/entries/log_entries.h"

class LogEntry;
class Profile;
class RunContext;
struct LogOptions;

// How far an entry is: it has just begun its line, or scripts have read the fields from it.
enum class EntryStage : uint8_t { Line, Fields };

// Where the accepted entries go: a database, the standard output, the client of a parsing server.
class EntrySink {
 public:
  virtual ~EntrySink() = default;
  // The entry is complete; it serves another line afterwards.
  virtual void Add(LogEntry& entry) = 0;
  // Takes an entry if it is sure that the filters which are still to run accept it, and what they make of it. Otherwise
  // the entry stays as it is and takes the usual road.
  virtual bool AddKnown(LogEntry&, EntryStage) { return false; }
  // At the beginning and the end of a run, for a log that is read piece by piece: gives back the collected entries that
  // the run before has kept, and keeps those that would be dropped now.
  virtual void RestoreCollectedEntries(LogEntries&) {}
  virtual void KeepCollectedEntries(const LogEntries&) {}
  // Between two blocks of log data, where nothing is half done. A database lets reports read it here, and closes
  // itself when the task was cancelled.
  virtual void ReachSafePoint();
};

// What handles the lines of a log.
class LineHandler {
 public:
  virtual ~LineHandler() = default;
  // A new file begins: its name may tell the date of its lines. Of a file whose beginning an earlier run has read, that
  // beginning may say what the columns of the other lines are.
  virtual void BeginLogFile(std::string_view pathname, std::string_view skippedBeginning) = 0;
  // Handles the lines of a text, which is so long, and may change it. What is no whole line yet is left at its front;
  // returns the length of that. With `last` nothing follows, and the rest is a line.
  virtual size_t HandleText(std::vector<char>& text, size_t size, bool last) = 0;
  // Between two texts: does what has to be done now and then.
  virtual void ReachSafePoint() = 0;
  // After the last line.
  virtual LineCounts FinishLogProcessing() = 0;
};

// A log-processing run: lines of log data in, accepted entries out.
class LogRun : public LineHandler {
 public:
  // Checks the profile and runs the scripts that it has for the beginning.
  LogRun(Profile& profile, EntrySink& sink);
  LogRun(const LogRun&) = delete;
  LogRun& operator=(const LogRun&) = delete;

  void BeginLogFile(std::string_view pathname, std::string_view skippedBeginning = "") override;
  size_t HandleText(std::vector<char>& text, size_t size, bool last) override;
  void ProcessLogLine(std::string_view line);
  // Looks for host names that have arrived, and lets the sink do what it has to do.
  void ReachSafePoint() override;
  // Waits for the entries that still lack lines or host names.
  LineCounts FinishLogProcessing() override;
  // What became of the lines since the last call.
  LineCounts TakeCounts();

 private:
  void HandleLine(std::string_view line);
  // Whether the sink took the entry, which then belongs to the pool.
  bool TakeShortRoad(LogEntry* entry, EntryStage stage);
  // Takes the entry of a line through the filters and on to the sink; then it belongs to the pool.
  void CompleteLogEntry(LogEntry* entry);
  // The same for an entry whose fields are complete: only the last filters run.
  void FilterLogEntry(LogEntry* entry);
  bool HasUsableDateTime(LogEntry& entry);
  bool PassesFilters(LogEntry* entry);
  // The last step, after the host names were looked up: on to the sink.
  void DisposeLogEntry(LogEntry* entry);
  void Reject(LogEntry* entry, uint64_t& count);
  void RejectUnreadable(LogEntry* entry, uint64_t& count);
  void FinishCollectedEntries(bool all);
  void HandOnAcceptedEntries();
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
  WeakNode insertions;         // lines that filters have put in front of the next one
  uint64_t reportedLines = 0;  // that the progress of the task counts already
  uint64_t exitLine = 0;       // the run ends behind this line, for the search for faults; 0: it reads all
};

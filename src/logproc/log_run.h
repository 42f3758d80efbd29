#pragma once

#include <cstdint>
#include <string_view>

#include "logsource/log_source.h"

class LogEntry;
class RunContext;

// A log-processing run: raw log data in, accepted entries out.

// Where the accepted entries go: a database, the standard output, the client of a parsing server.
class EntrySink {
 public:
  virtual ~EntrySink() = default;
  // The entry is complete; it serves another line afterwards.
  virtual void Add(RunContext& ctx, LogEntry& entry) = 0;
  // Between two blocks of log data, where nothing is half done. A database lets reports read it here, and closes
  // itself when the task was cancelled.
  virtual void ReachSafePoint(RunContext& ctx);
};

// What became of the lines of a run. Every line is counted in one of the others.
struct LineCounts {
  uint64_t lines = 0;
  uint64_t accepted = 0;   // entries, also those that scripts put together
  uint64_t collected = 0;  // lines of which a script kept something for such an entry
  uint64_t headers = 0;    // header lines, comments and blank lines
  uint64_t rejectedByFormat = 0;
  uint64_t rejectedByDate = 0;  // without a usable date and time
  uint64_t rejectedByFilter = 0;
};

// Reads all log sources of the current profile and gives every accepted entry to the sink.
LineCounts ReadAllLogSources(RunContext& ctx, EntrySink& sink, ReadMode mode = ReadMode::All);

// --- The steps, for those who get their log data elsewhere.
// Checks the profile and prepares the run.
void SetUpLogProcessing(RunContext& ctx, EntrySink& sink);
// A new file begins: its name may tell the date of its lines.
void BeginLogFile(RunContext& ctx, std::string_view pathname);
void ProcessLogLine(RunContext& ctx, std::string_view line);
// After the last line: the entries that still wait for more lines or for a host name.
LineCounts FinishLogProcessing(RunContext& ctx);

// Takes an entry through the filters, unless they have decided on it, and on to the sink; then it belongs to the pool.
void CompleteLogEntry(RunContext& ctx, LogEntry* entry);
// The same for an entry whose fields are complete: only the last filters run.
void FilterLogEntry(RunContext& ctx, LogEntry* entry);
// The last step, after the host names were looked up: on to the sink.
void DisposeLogEntry(RunContext& ctx, LogEntry* entry);

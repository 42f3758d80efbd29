#pragma once

#include <string>

#include "foundation/regexp.h"
#include "foundation/run_context.h"
#include "logproc/host_lookups.h"
#include "logproc/log_run.h"

// What a log-processing run keeps for its context.
struct LogRunState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::LogProcessing;
  explicit LogRunState(RunContext&) {}

  EntrySink* sink = nullptr;
  LineCounts counts;
  bool lineWasUsed = false;  // the current line gave an entry, or a script kept something of it
  HostLookups lookups;

  // The expressions that find the date of a log without dates in its lines; not valid where the profile has none.
  Regexp globalDate;
  Regexp globalDateFilename;
  RegexpMatch match;

  uint64_t exitLine = 0;   // the run ends behind this line, for the search for faults; 0: it reads all
  bool isCsv = false;      // the first line of each file names the columns
  uint64_t fileLines = 0;  // lines read from the current file
  std::string lastHeader;  // the header line that the log fields were last derived from
};

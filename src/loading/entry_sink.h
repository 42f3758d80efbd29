#pragma once

#include <cstdint>

#include "tasks/safe_points.h"

class LogEntries;
class LogEntry;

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
  virtual void ReachSafePoint() { StopIfCancelled(); }
};

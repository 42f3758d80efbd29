#pragma once

#include <cstdint>
#include <ctime>
#include <memory>

#include "base/sstring.h"
#include "config/run_context.h"

struct DatabaseWriteLock;
class TaskProgress;

// What tasks/ keeps for each context, and what other folders leave here for the task log and the clean-up.
struct TaskState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Tasks;
  explicit TaskState();
  ~TaskState() override;

  std::unique_ptr<TaskProgress> progress;                // null in a run that reports no progress
  std::unique_ptr<DatabaseWriteLock> databaseWriteLock;  // held by a run that writes the profile's database
  sstring lastOperationResult;                           // of the last one on the database: what was done, or why not
  bool operationFailed = false;                          // that one
  sstring childErrorText;             // why the last foreground child failed; "" when nothing is known
  bool cleanTempFoldersAtEnd = true;  // off in the short runs that only look at a task

  time_t lastLookAtSchedule = 0;  // its minute
  time_t lastSchedulerPass = 0;   // the minute of the last look that could read the schedule
  timespec scheduleTime = {};     // of the schedule file that was read last

  // Left by a log-processing run for the summary of a build or update.
  std::string logSourceDescription;  // what was read; it may hold the command or query of the source
  uint64_t logEntriesAccepted = 0;
  uint64_t usableLogLines = 0;      // all but headers and what filters left out
  uint64_t unreadableLogLines = 0;  // of these, that gave no entry
  uint64_t rowsWithoutDate = 0;     // of these, in tables: the others are not in the format of the log
  uint64_t filteredLogLines = 0;    // that filters, or the script of the format, left out
  uint64_t unfinishedLogLines = 0;  // without an end, which wait for the next update
};

// The action of the run, such as "build_database"; "" without one.
sstring GetActionName(RunContext& ctx);
// Whether the action prints a table for other programs: nothing else may appear on the standard output then.
bool PrintsTable(RunContext& ctx);
// The number of a process that does a part of another one's work; 0 in the main process of a run.
long GetSubprocessNumber(RunContext& ctx);

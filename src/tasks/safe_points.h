#pragma once

#include <atomic>

#include "foundation/sstring.h"

class RunContext;

// A long task can be asked to stop, or to let a report use the database it is writing. The progress thread
// notices the request; the task honours it at its next safe point, where nothing is half written. Both
// questions cost one plain load: ask them for every block or every few hundred items.
struct TaskRequests {
  std::atomic<bool> cancel = false;         // the user cancelled the task
  std::atomic<bool> reportWaiting = false;  // a report generator waits for the database; its writer clears this
};
extern TaskRequests taskRequests;

inline bool IsCancelRequested() {
  return taskRequests.cancel.load(std::memory_order_relaxed);
}
inline bool IsReportWaiting() {
  return taskRequests.reportWaiting.load(std::memory_order_relaxed);
}

// Confirms the cancellation and ends the run in an orderly way (exit status 0). Whoever writes a database
// closes it first, so that it stays sound:
//   if (IsCancelRequested()) {
//     database.Close(ctx);
//     EndCancelledTask(ctx);
//   }
[[noreturn]] void EndCancelledTask(RunContext& ctx);

// A safe point of work that leaves nothing open.
inline void StopIfCancelled(RunContext& ctx) {
  if (IsCancelRequested()) EndCancelledTask(ctx);
}

// For the progress thread, several times a second: looks whether somebody has asked. `reportLock` is the lock file of
// the reports on the database that is being written, "" for none.
void LookForTaskRequests(long taskId, const sstring& reportLock);

// A cancelled task that reaches no safe point within some seconds is ended by force, but never while one of
// these lives: keep one as long as something on disk must not be left half done.
class NoForcedEnd {
 public:
  NoForcedEnd();
  ~NoForcedEnd();
  NoForcedEnd(const NoForcedEnd&) = delete;
  NoForcedEnd& operator=(const NoForcedEnd&) = delete;
};

// Ends the process with status 0, unless a NoForcedEnd lives: then the task is asked to end at its next safe point.
void EndProcessSoon();

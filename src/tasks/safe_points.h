#pragma once

#include <atomic>

#include "base/errors.h"

// A long task can be asked to stop. The progress thread notices the request; the task honours it at its next safe
// point, where nothing is half written. The question costs one plain load: ask it for every block or every few hundred
// items.
struct TaskRequests {
  std::atomic<bool> cancel = false;  // the user cancelled the task
};
extern TaskRequests taskRequests;

inline bool IsCancelRequested() {
  return taskRequests.cancel.load(std::memory_order_relaxed);
}

// The orderly end of a run that has not done what it was started for: its exit status says so.
struct CancelledRun : EndOfRun {};

// Confirms the cancellation and raises CancelledRun.
[[noreturn]] void EndCancelledTask();

// A safe point of work that leaves nothing open.
inline void StopIfCancelled() {
  if (IsCancelRequested()) EndCancelledTask();
}

// Looks whether somebody has asked. The progress thread does it several times a second; whoever waits without one must.
void LookForTaskRequests(long taskId);

// A cancelled task that reaches no safe point within some seconds is ended by force, but not while one of these lives:
// keep one as long as work would be lost, or files be left for others to clear away. After a minute the task ends all
// the same: it may wait for a network folder that never answers.
class NoForcedEnd {
 public:
  enum Patience { AMinute, Endless };

  explicit NoForcedEnd(Patience patience = AMinute);
  ~NoForcedEnd();
  NoForcedEnd(const NoForcedEnd&) = delete;
  NoForcedEnd& operator=(const NoForcedEnd&) = delete;

 private:
  const Patience patience;
};

// From now on SIGTERM means nothing to this process while a NoForcedEnd lives. Otherwise the system ends it at once,
// also when it waits for a network folder: no signal that is caught would wake it then.
void HoldBackEndSignal();
// Whether such a process does so now.
bool IsEndSignalHeldBack(long process);

// Ends the process with status 0, unless a NoForcedEnd lives: then the task is asked to end at its next safe point.
void EndProcessSoon();

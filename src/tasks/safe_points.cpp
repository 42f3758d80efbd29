#include "tasks/safe_points.h"

#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <fstream>
#include <mutex>
#include <string>

#include "base/errors.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/task_files.h"
#include "tasks/periodic_tasks.h"

TaskRequests taskRequests;

namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds timeForSafePoint(6), timeToFinish(60);

// Whoever holds it can rely on the process neither ending by force nor beginning to write.
std::mutex endMutex;
int unfinishedWork = 0;  // how many live
int endlessWork = 0;     // ... of those that have endless patience
bool holdsBackSignal = false;

void ChooseSignalHandler() {
  const auto ignore = [](int) {};
  if (holdsBackSignal) signal(SIGTERM, unfinishedWork == 0 ? SIG_DFL : ignore);
}

// As long as the request is there, pages show that the task is being cancelled.
void RemoveRequest(long taskId) {
  unlink(GetTaskFilePath(taskId, TaskFile::Cancel).c_str());
}

// Static objects stay as they are: other threads still use them.
[[noreturn]] void EndProcess(int status) {
  // A thread that hangs in a write keeps the lock of the stream.
  if (ftrylockfile(stdout) == 0) fflush(stdout);
  _exit(status);
}

}  // namespace

NoForcedEnd::NoForcedEnd(Patience patience) : patience(patience) {
  std::lock_guard guard(endMutex);
  if (patience == Endless) endlessWork++;
  if (unfinishedWork++ == 0) ChooseSignalHandler();
}

NoForcedEnd::~NoForcedEnd() {
  std::lock_guard guard(endMutex);
  if (patience == Endless) endlessWork--;
  if (--unfinishedWork == 0) ChooseSignalHandler();
}

void HoldBackEndSignal() {
  std::lock_guard guard(endMutex);
  holdsBackSignal = true;
  ChooseSignalHandler();
}

bool IsEndSignalHeldBack(long process) {
  std::ifstream status("/proc/" + std::to_string(process) + "/status");
  for (std::string word; status >> word;) {
    if (uint64_t caught; word == "SigCgt:" && status >> std::hex >> caught) return caught >> (SIGTERM - 1) & 1;
  }
  return false;
}

void EndProcessSoon() {
  std::lock_guard guard(endMutex);
  if (unfinishedWork == 0) EndProcess(0);
  taskRequests.cancel = true;
}

void EndCancelledTask() {
  RemoveRequest(GetProcessId());
  throw CancelledRun();
}

void LookForTaskRequests(long taskId) {
  if (!taskRequests.cancel && taskId && FileExists(GetTaskFilePath(taskId, TaskFile::Cancel))) {
    taskRequests.cancel = true;
  }
  if (taskRequests.cancel) {
    std::lock_guard guard(endMutex);
    static const Clock::time_point firstSeen = Clock::now();
    const auto waited = Clock::now() - firstSeen;
    if (unfinishedWork == 0 ? waited > timeForSafePoint : endlessWork == 0 && waited > timeToFinish) {
      RemoveRequest(taskId);
      constexpr std::string_view message = "#### The task was cancelled before it was done.\n";
      (void)!write(STDERR_FILENO, message.data(), message.size());
      EndProcess(255);
    }
  }
  ExitIfMasterProcessGone();
}

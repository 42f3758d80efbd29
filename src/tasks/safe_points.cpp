#include "tasks/safe_points.h"

#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <mutex>

#include "base/errors.h"
#include "base/files.h"
#include "config/task_files.h"
#include "tasks/periodic_tasks.h"

TaskRequests taskRequests;

namespace {

constexpr std::chrono::seconds timeForSafePoint(6);

std::mutex endMutex;  // whoever holds it can rely on the process neither ending by force nor beginning to write
std::atomic<int> unfinishedWork = 0;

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

NoForcedEnd::NoForcedEnd() {
  std::lock_guard guard(endMutex);
  unfinishedWork++;
}

NoForcedEnd::~NoForcedEnd() {
  std::lock_guard guard(endMutex);
  unfinishedWork--;
}

bool IsWorkUnfinished() {
  return unfinishedWork != 0;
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
  using std::chrono::steady_clock;
  static std::atomic<steady_clock::time_point> cancelledAt;
  if (!taskRequests.cancel && taskId && FileExists(GetTaskFilePath(taskId, TaskFile::Cancel))) {
    cancelledAt = steady_clock::now();  // before the request: other threads look at both
    taskRequests.cancel = true;
  }
  if (taskRequests.cancel && steady_clock::now() - cancelledAt.load() > timeForSafePoint) {
    std::lock_guard guard(endMutex);
    if (unfinishedWork == 0) {
      RemoveRequest(taskId);
      constexpr std::string_view message = "#### The task was cancelled before it was done.\n";
      (void)!write(STDERR_FILENO, message.data(), message.size());
      EndProcess(255);
    }
  }
  ExitIfMasterProcessGone();
}

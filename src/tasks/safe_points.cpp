#include "tasks/safe_points.h"

#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <mutex>

#include "foundation/errors.h"
#include "foundation/ipc_files.h"
#include "foundation/run_context.h"
#include "tasks/periodic_tasks.h"

TaskRequests taskRequests;

namespace {

constexpr std::chrono::seconds timeForSafePoint(6);

std::mutex endMutex;  // whoever holds it can rely on the process neither ending by force nor beginning to write
std::atomic<int> unfinishedWork = 0;

bool Exists(const sstring& path) {
  struct stat info;
  return stat(path.c_str(), &info) == 0;
}

sstring GetCancelPath(long taskId) {
  return GetIpcFilePath("Task-" + std::to_string(taskId) + ".cancel");
}

// As long as the request is there, pages show that the task is being cancelled.
void RemoveRequest(long taskId) {
  unlink(GetCancelPath(taskId).c_str());
}

// Static objects stay as they are: other threads still use them.
[[noreturn]] void EndProcess() {
  // A thread that hangs in a write keeps the lock of the stream.
  if (ftrylockfile(stdout) == 0) fflush(stdout);
  _exit(0);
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
  if (unfinishedWork == 0) EndProcess();
  taskRequests.cancel = true;
}

void EndCancelledTask(RunContext& ctx) {
  RemoveRequest(ctx.taskId);
  throw EndOfRun();
}

void LookForTaskRequests(long taskId) {
  using std::chrono::steady_clock;
  static steady_clock::time_point cancelledAt;
  if (!taskRequests.cancel && taskId && Exists(GetCancelPath(taskId))) {
    taskRequests.cancel = true;
    cancelledAt = steady_clock::now();
  }
  if (taskRequests.cancel && steady_clock::now() - cancelledAt > timeForSafePoint) {
    std::lock_guard guard(endMutex);
    if (unfinishedWork == 0) {
      RemoveRequest(taskId);
      EndProcess();
    }
  }
  ExitIfMasterProcessGone();
}

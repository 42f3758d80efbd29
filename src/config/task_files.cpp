#include "config/task_files.h"

#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <mutex>

#include "base/directories.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"

namespace {

constexpr std::string_view prefix = "Task-";

// In the order of TaskFile.
constexpr std::string_view endings[] = {"-Lock",
                                        "-StartTime",
                                        "-PID",
                                        "-Username",
                                        "-Config",
                                        "-WritingDB",
                                        "-Status",
                                        "-Progress.cfg",
                                        "-AutodetectingID",
                                        "-ReportID",
                                        "-Complete",
                                        "-ErrorMessage",
                                        "-ErrorTraceback",
                                        "-ChildErrorMessage",
                                        ".cancel"};
static_assert(std::size(endings) == static_cast<size_t>(TaskFile::Cancel) + 1);

const time_t processStart = time(nullptr);

// An earlier process may have had the same id; what it left must not act on this one. The names are all known, which
// saves a look at thousands of files each time a page is made.
void RemoveFilesOfEarlierTask(long taskId) {
  for (size_t i = 0; i < std::size(endings); i++) {
    const auto file = static_cast<TaskFile>(i);
    if (file == TaskFile::Lock) continue;
    const std::string name = GetTaskFileName(taskId, file);
    if (GetFileAgeSeconds(GetIpcFilePath(name)) > time(nullptr) - processStart + 1) DeleteIpcFile(name);
  }
}

// Held by the process to its end. An orderly one takes the file away, so that nobody has to ask whether the task runs.
struct TaskLock {
  TaskLock(long taskId, const std::string& path)
      : taskId(taskId), file(FileLock::LockLater, path), isHeld(file.AcquireSoon()) {}
  ~TaskLock() {
    if (!isHeld || taskId != getpid()) return;
    DeleteIpcFile(GetTaskFileName(taskId, TaskFile::StartTime));
    file.Remove();
  }

  const long taskId;
  FileLock file;
  const bool isHeld;  // unless a task in another container has the same number
};

// The lock by which others see that the task lives. The process has one, whichever of its contexts comes first.
// Everything else of the task is written under it: the clean-up removes the files of a dead task under the same lock.
// False when it was locked already.
bool LockTask(long taskId) {
  static std::mutex mutex;
  static std::unique_ptr<TaskLock> taskLock;
  std::lock_guard guard(mutex);
  const std::string path = GetTaskFilePath(taskId, TaskFile::Lock);
  if (taskLock && path == taskLock->file.GetPathname()) return false;
  CreateDirectoryPath(GetIpcFilePath(""));
  // Nobody else can be this task: a lock that is closed to this user was left by another one.
  if (access(path.c_str(), R_OK) != 0 && errno == EACCES) unlink(path.c_str());
  taskLock = std::make_unique<TaskLock>(taskId, path);
  return taskLock->isHeld;
}

}  // namespace

std::string GetTaskFileName(long taskId, TaskFile file) {
  return std::string(prefix) + std::to_string(taskId) + std::string(endings[static_cast<size_t>(file)]);
}

std::string GetTaskFilePath(long taskId, TaskFile file) {
  return GetIpcFilePath(GetTaskFileName(taskId, file));
}

long GetTaskOfFile(std::string_view name) {
  return name.starts_with(prefix) ? atol(std::string(name.substr(prefix.size())).c_str()) : 0;
}

void RegisterTask(RunContext& ctx) {
  if (ctx.taskId != 0 || GetLogAnalysisInfoDirectory().empty() || !MayWriteInstallation()) return;
  ctx.taskId = GetProcessId();
  if (LockTask(ctx.taskId)) RemoveFilesOfEarlierTask(ctx.taskId);
  WriteTaskFile(ctx, TaskFile::StartTime, std::to_string(time(nullptr)));
  WriteTaskFile(ctx, TaskFile::Pid, std::to_string(ctx.taskId));
  WriteTaskUser(ctx);
  const std::string profile = GetProfileName(ctx);
  if (!profile.empty()) WriteTaskFile(ctx, TaskFile::Profile, profile);
}

void WriteTaskUser(RunContext& ctx) {
  const std::string_view user = OptionText(ctx.processState.volatileNode, "authenticated_user");
  if (!user.empty()) WriteTaskFile(ctx, TaskFile::Username, user);
}

void WriteTaskFile(RunContext& ctx, TaskFile file, std::string_view text) {
  if (ctx.taskId != 0) TryWriteIpcFile(GetTaskFileName(ctx.taskId, file), text);
}

bool IsTaskRunning(long taskId) {
  return FileLock::SeemsLocked(GetTaskFilePath(taskId, TaskFile::Lock));
}

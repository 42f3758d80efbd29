#include "foundation/ipc_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <mutex>

#include "foundation/debug_output.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/file_lock.h"
#include "foundation/file_replacement.h"
#include "foundation/file_trees.h"
#include "foundation/files.h"
#include "foundation/hooks.h"
#include "foundation/installation.h"
#include "foundation/system_facts.h"

namespace {

std::atomic<long> masterProcessId = 0;  // read by the threads that watch it
const time_t processStart = time(nullptr);

// Looks again after a small part of the time that has passed: what takes milliseconds is not held up by
// milliseconds. False when the time is up; without a time-out it never is.
template <class Condition>
bool WaitUntil(Condition condition, uint64_t timeoutSeconds) {
  using namespace std::chrono;
  steady_clock::time_point start = steady_clock::now();
  while (!condition()) {
    milliseconds waited = duration_cast<milliseconds>(steady_clock::now() - start);
    if (timeoutSeconds != 0 && waited > seconds(timeoutSeconds)) return false;
    SleepMilliseconds(std::clamp<int64_t>(waited.count() / 32, 1, 50));
  }
  return true;
}

void Replace(RunContext& ctx, const sstring& name, std::string_view text, std::string_view lineEnd, unsigned mode) {
  if (GetLogAnalysisInfoDirectory().empty()) return;
  CreateDirectoryPath(ctx, GetIpcFilePath(""));
  auto write = [&] {
    FileReplacement file(ctx, GetIpcFilePath(name), mode);
    file.SkipFlushToDisk();
    file.Write(text);
    file.Write(lineEnd);
    file.Finish();
  };
  try {
    write();
  } catch (const Error&) {
    // The reserve that the server keeps for a full disk.
    if (remove((GetLogAnalysisInfoDirectory() + "EmergencySpace").c_str()) != 0) throw;
    write();
  }
  DebugLine(ctx, 'c', "Wrote ", text.size(), " bytes to IPC file: ", GetIpcFilePath(name));
}

// An earlier process may have had the same id; what it left must not act on this one. The names are all known, which
// saves a look at thousands of files each time a page is made.
void RemoveFilesOfEarlierTask(RunContext& ctx, long taskId) {
  static constexpr const char* endings[] = {
      ".cancel",   ".cancelled",    "-StartTime",         "-PID",           "-Username",
      "-Config",   "-Status",       "-Progress.cfg",      "-Complete",      "-AutodetectingID",
      "-ReportID", "-ErrorMessage", "-ChildErrorMessage", "-ErrorTraceback"};
  for (const char* ending : endings) {
    sstring name = "Task-" + std::to_string(taskId) + ending;
    if (GetFileAgeSeconds(ctx, GetIpcFilePath(name)) > time(nullptr) - processStart + 1) DeleteIpcFile(ctx, name);
  }
}

}  // namespace

sstring GetIpcFilePath(const sstring& name) {
  return GetLogAnalysisInfoDirectory() + "IPC/" + name;
}

sstring GetTaskFilePrefix(long taskId) {
  return "Task-" + std::to_string(taskId) + "-";
}

sstring GetTaskFilePathPrefix(long taskId) {
  return GetIpcFilePath(GetTaskFilePrefix(taskId));
}

void WriteIpcFile(RunContext& ctx, const sstring& name, std::string_view text) {
  Replace(ctx, name, text, "\n", 0666);
}

void WritePrivateIpcFile(RunContext& ctx, const sstring& name, std::string_view text) {
  Replace(ctx, name, text, "", 0600);
}

void AppendToIpcFile(RunContext& ctx, const sstring& name, std::string_view text) {
  if (GetLogAnalysisInfoDirectory().empty()) return;
  CreateDirectoryPath(ctx, GetIpcFilePath(""));
  ScopedFile file(ctx, GetIpcFilePath(name), "ab");
  std::string line(text);
  line += '\n';
  WriteBytes(ctx, file, line.data(), line.size());
  file.Close();
}

sstring ReadIpcFile(RunContext& ctx, const sstring& name) {
  sstring text = ReadFileToString(ctx, GetIpcFilePath(name));
  DebugLine(ctx, 'c', "Read ", text.length(), " bytes from IPC file: ", GetIpcFilePath(name));
  return text;
}

bool IpcFileExists(RunContext& ctx, const sstring& name) {
  return FileExists(ctx, GetIpcFilePath(name));
}

void DeleteIpcFile(RunContext& ctx, const sstring& name) {
  DeleteFileRetry(ctx, GetIpcFilePath(name), false);
  DebugLine(ctx, 'c', "Deleted IPC file: ", GetIpcFilePath(name));
}

void RenameIpcFile(RunContext& ctx, const sstring& from, const sstring& to) {
  RenameFileRetry(ctx, GetIpcFilePath(from), GetIpcFilePath(to));
}

void WaitForIpcFile(RunContext& ctx, const sstring& name, bool withTimeout) {
  uint64_t timeout =
      hooks.readOption ? strtoul(hooks.readOption(ctx, "miscellaneous.ipc_timeout").c_str(), nullptr, 10) : 0;
  if (timeout == 0) timeout = 60;
  DebugLine(ctx, 'c', "Waiting for IPC file to appear: ", name);
  if (!WaitUntil([&] { return IpcFileExists(ctx, name); }, withTimeout ? timeout : 0)) {
    DebugLine(ctx, 'c', "Timeout waiting for ", name, " to appear; throwing error");
    RaiseText(ctx, "Timeout while waiting for IPC file to appear (" + name + ")");
  }
  DebugLine(ctx, 'c', "Found IPC file: ", name);
}

bool CheckIpcFileLock(RunContext& ctx, const sstring& name) {
  return FileLock::IsLocked(ctx, GetIpcFilePath(name));
}

void WaitForIpcLockRelease(RunContext& ctx, const sstring& name) {
  DebugLine(ctx, 'c', "Waiting for lock to be released from IPC file: ", name);
  if (!WaitUntil([&] { return !CheckIpcFileLock(ctx, name); }, 10))
    RaiseText(ctx, "Timeout while waiting for lock to be released from IPC file (" + name + ")");
  DebugLine(ctx, 'c', "Lock was released from file: ", name);
}

void WaitForIpcLockToAppear(RunContext& ctx, const sstring& name) {
  DebugLine(ctx, 'c', "Waiting for lock to appear on IPC file: ", name);
  if (!WaitUntil([&] { return CheckIpcFileLock(ctx, name); }, 10))
    RaiseText(ctx, "Timeout while waiting for lock to appear on IPC file (" + name + ")");
  DebugLine(ctx, 'c', "Lock appeared on file: ", name);
}

// The lock by which others see that the task lives. The process has one, whichever of its contexts comes first, and
// holds it to its end. Everything else of the task is written under it: the clean-up removes the files of a dead
// task under the same lock. False when the process has it already.
static bool LockTask(RunContext& ctx, long taskId) {
  static std::mutex mutex;
  static std::unique_ptr<FileLock> taskLock;
  std::lock_guard guard(mutex);
  sstring path = GetTaskFilePathPrefix(taskId) + "Lock";
  if (taskLock && path == taskLock->GetPathname()) return false;
  CreateDirectoryPath(ctx, GetIpcFilePath(""));
  taskLock = std::make_unique<FileLock>(ctx, path);
  return true;
}

void RegisterTask(RunContext& ctx) {
  if (ctx.taskId != 0 || GetLogAnalysisInfoDirectory().empty()) return;
  long taskId = GetProcessId();
  sstring prefix = GetTaskFilePrefix(taskId);
  ctx.taskId = taskId;
  if (LockTask(ctx, taskId)) RemoveFilesOfEarlierTask(ctx, taskId);
  WriteIpcFile(ctx, prefix + "StartTime", std::to_string(time(nullptr)));
  WriteIpcFile(ctx, prefix + "PID", std::to_string(taskId));
  sstring user = hooks.readOption ? hooks.readOption(ctx, "volatile.authenticated_user") : sstring();
  if (!user.empty()) WriteIpcFile(ctx, prefix + "Username", user);
  sstring profile = hooks.currentProfileName ? hooks.currentProfileName(ctx) : sstring();
  if (!profile.empty()) WriteIpcFile(ctx, prefix + "Config", profile);
}

long AcquireMasterProcessLock(RunContext& ctx) {
  if (processSwitches.cgiMode) return 0;
  if (masterProcessId != 0) return masterProcessId;
  masterProcessId = GetProcessId();
  sstring path = GetIpcFilePath("MasterProcessLock." + std::to_string(masterProcessId));
  LogToMessagesFile("We are master process; creating and locking " + path);
  CreateDirectoryPath(ctx, GetIpcFilePath(""));
  // Held until the process ends.
  static FileLock lock(ctx, path);
  return masterProcessId;
}

void SetMasterProcessId(long pid) {
  masterProcessId = pid;
}

long GetMasterProcessId() {
  return masterProcessId;
}

bool IsMasterProcess() {
  return masterProcessId == GetProcessId();
}

#include "tasks/database_writing.h"

#include <algorithm>
#include <cstdlib>

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/file_lock.h"
#include "foundation/files.h"
#include "foundation/installation.h"
#include "foundation/ipc_files.h"
#include "foundation/system_facts.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

namespace {

// A numbered subprocess writes files of its own while the main process has the database.
sstring GetWriteLockPath(RunContext& ctx) {
  sstring path = GetLogAnalysisInfoDirectory() + "Locks/" + GetProfileName(ctx) + "/db_write_lock";
  if (const long number = GetSubprocessNumber(ctx)) path += "_thread_" + std::to_string(number);
  CreateParentDirectories(ctx, path);
  return path;
}

// Held by a report that wants the database, and the file by which its writer answers.
sstring GetReportLockPath(RunContext& ctx) {
  return GetLogAnalysisInfoDirectory() + "Locks/GeneratingReport_" + GetProfileName(ctx) + ".lock";
}
sstring GetReadyFileName(RunContext& ctx) {
  return "GeneratingReport_" + GetProfileName(ctx) + "_ready";
}

constexpr unsigned longestPause = 100;  // milliseconds between two looks

long GetWritingTask(RunContext& ctx, const sstring& databaseDirectory) {
  const auto id = ReadFileIfExists(ctx, databaseDirectory + "writing_task_id");
  return id ? atol(id->c_str()) : 0;
}

}  // namespace

bool IsTaskRunning(RunContext& ctx, long taskId) {
  return CheckIpcFileLock(ctx, GetTaskFilePrefix(taskId) + "Lock");
}

void LockDatabaseForWriting(RunContext& ctx, const char* messageKey) {
  std::unique_ptr<DatabaseWriteLock>& held = ctx.State<TaskState>().databaseWriteLock;
  if (held) return;
  auto lock = std::make_unique<DatabaseWriteLock>(GetWriteLockPath(ctx));
  if (!lock->writer.TryAcquire(ctx)) RaiseMessage(ctx, messageKey, {GetProfileName(ctx)});
  lock->database.Acquire(ctx);
  held = std::move(lock);
}

void ReleaseDatabaseWriteLock(RunContext& ctx) {
  ctx.State<TaskState>().databaseWriteLock.reset();
}

void LetReportsRead(RunContext& ctx) {
  DatabaseWriteLock* lock = ctx.State<TaskState>().databaseWriteLock.get();
  const sstring reportLock = GetReportLockPath(ctx);
  const sstring readyFile = GetReadyFileName(ctx);
  if (lock) lock->database.Release(ctx);
  // A report that takes the lock just as the last one releases it may still find the file and begin to read: only
  // when the lock is free with the file gone does the writer go on.
  while (FileLock::IsLocked(ctx, reportLock)) {
    WriteIpcFile(ctx, readyFile, "READY");
    for (unsigned pause = 1; FileLock::IsLocked(ctx, reportLock); pause = std::min(pause + 1, longestPause)) {
      if (IsCancelRequested()) break;
      SleepMilliseconds(pause);
    }
    DeleteIpcFile(ctx, readyFile);
    StopIfCancelled(ctx);
  }
  if (lock) lock->database.Acquire(ctx);
  taskRequests.reportWaiting = false;
}

void CheckDatabaseWriteLock(RunContext& ctx, const char* messageKey) {
  if (ctx.State<TaskState>().databaseWriteLock) return;  // its own
  if (FileLock::IsLocked(ctx, GetWriteLockPath(ctx))) RaiseMessage(ctx, messageKey, {GetProfileName(ctx)});
}

void MarkDatabaseBeingWritten(RunContext& ctx, const sstring& databaseDirectory) {
  if (GetSubprocessNumber(ctx) != 0) return;
  RegisterTask(ctx);
  const sstring path = databaseDirectory + "writing_task_id";
  CreateParentDirectories(ctx, path);
  WriteStringToFile(ctx, std::to_string(ctx.taskId), path);
  WriteIpcFile(ctx, GetTaskFilePrefix(ctx.taskId) + "WritingDB", "true");
  DeleteIpcFile(ctx, GetReadyFileName(ctx));  // of a writer that was killed while it paused
}

std::unique_ptr<FileLock> WaitForDatabaseReady(RunContext& ctx, const sstring& databaseDirectory) {
  const long writer = GetWritingTask(ctx, databaseDirectory);
  const bool isWritten = writer != 0 && writer != ctx.taskId && IsTaskRunning(ctx, writer);
  if (!GetOptionBool(ctx, "log.processing.real_time", false)) {
    if (isWritten) {
      RaiseMessage(ctx, "$lang_messages.ERROR_CANT_ACCESS_DATABASE_WRITING",
                   {GetProfileName(ctx), std::to_string(writer)});
    }
    return nullptr;
  }

  if (TaskProgress* progress = FindTaskProgress(ctx)) {
    progress->SetStepLabel("$lang_stats.progress.waiting_for_database");
  }
  // The writer sees this lock, pauses, and leaves the file to say so.
  const sstring path = GetReportLockPath(ctx);
  CreateParentDirectories(ctx, path);
  auto lock = std::make_unique<FileLock>(ctx, path);
  unsigned pause = 1;
  while (isWritten && IsTaskRunning(ctx, writer) && !IpcFileExists(ctx, GetReadyFileName(ctx))) {
    StopIfCancelled(ctx);
    SleepMilliseconds(pause);
    pause = std::min(pause + 1, longestPause);
  }
  return lock;
}

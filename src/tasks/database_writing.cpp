/*
 * Lets one process at a time write a profile's database, by means of a lock file for each profile
 * name. LockDatabaseForWriting tries at once, then polls until the lock is free or waiting makes
 * no sense, and hands the lock to the run's TaskState only after a check that the profile still
 * exists. The presence of the lock there is what IsWritingDatabase goes by.
 */
#include "tasks/database_writing.h"

#include <ctime>

#include "base/debug_output.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "tasks/background_task.h"
#include "tasks/database_outcome.h"
#include "tasks/task_state.h"

namespace {

constexpr time_t patience = 10 * 60;

// Whoever has clicked is told at once that somebody else is at work.
bool IsForPage(RunContext& ctx) {
  // A background process with a parent_pid has somebody waiting for its end, so it may be patient
  // unless it serves a visitor.
  const bool isWaitedFor = OptionInt(ctx.processState.volatileNode, "parent_pid", 0) != 0;
  return ctx.processState.servesVisitor || (processSwitches.background && !isWaitedFor);
}

// An update that follows a log without an end goes on for ever.
bool IsWriterFollowingLog(const Profile& profile) {
  const OwnedNode outcome(NewNode(profile.GetContext(), nullptr, "outcome"));
  return ReadOutcome(profile.GetDatabaseDirectory(), outcome.get()) &&
         OptionText(outcome.get(), "state") == "running" && IsAwaitingLogLines(OptionInt(outcome.get(), "task_id", 0));
}

void AwaitLock(const Profile& profile, FileLock& lock) {
  RunContext& ctx = profile.GetContext();
  if (lock.TryAcquire()) return;
  if (std::ostream* out = IsForPage(ctx) ? nullptr : GetDebugStream(Debug::Progress)) {
    *out << GetMessageText(ctx, "$lang_messages.MSG_AWAITING_WRITER", {profile.GetName()}) << std::endl;
  }
  // The lock is tried about five times a second. Reasons to give up are looked at only after a
  // failed try, so a page gets its error after the second try and others after some 600 seconds.
  for (const time_t begin = time(nullptr); !lock.TryAcquire(); SleepMilliseconds(200)) {
    if (IsForPage(ctx) || time(nullptr) - begin > patience || IsWriterFollowingLog(profile)) {
      throw Error("$lang_messages.ERROR_CANT_UPDATE_DATABASE_WRITING", {profile.GetName()});
    }
    // Without these calls a request to cancel would go unnoticed during the whole wait.
    LookForTaskRequests(ctx.taskId);
    StopIfCancelled();
  }
}

// Somebody may have deleted it since this run began.
bool WasDeleted(const Profile& profile) {
  // A profile that does not come from a file has no path to look for and never counts as deleted.
  return profile.GetNode()->IsFromFile() && !FileExists(profile.GetNode()->GetFilePath());
}

}  // namespace

void LockDatabaseForWriting(const Profile& profile) {
  const std::string path = GetLogAnalysisInfoDirectory() + "Locks/" + std::string(profile.GetName()) + "/db_write_lock";
  CreateParentDirectories(path);
  auto lock = std::make_unique<DatabaseWriteLock>(path);
  AwaitLock(profile, lock->file);
  // Asked only with the lock in hand, as the wait may have taken minutes. The lock is still local
  // here, so the error releases it.
  if (WasDeleted(profile)) throw Error("$lang_messages.ERROR_NO_PROFILE_FITS", {profile.GetName()});
  profile.GetContext().State<TaskState>().databaseWriteLock = std::move(lock);
  WriteTaskFile(profile.GetContext(), TaskFile::WritingDB, "true");
}

void ReleaseDatabaseWriteLock(RunContext& ctx) {
  // May be called without the lock: then no file is written, and the reset does nothing.
  if (IsWritingDatabase(ctx)) WriteTaskFile(ctx, TaskFile::WritingDB, "false");
  ctx.State<TaskState>().databaseWriteLock.reset();
}

bool IsWritingDatabase(RunContext& ctx) {
  return ctx.State<TaskState>().databaseWriteLock != nullptr;
}

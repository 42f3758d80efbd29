#include "tasks/database_writing.h"

#include "base/directories.h"
#include "base/errors.h"
#include "config/installation.h"
#include "tasks/task_state.h"

void LockDatabaseForWriting(const Profile& profile) {
  const std::string path = GetLogAnalysisInfoDirectory() + "Locks/" + std::string(profile.GetName()) + "/db_write_lock";
  CreateParentDirectories(path);
  auto lock = std::make_unique<DatabaseWriteLock>(path);
  if (!lock->file.TryAcquire()) throw Error("$lang_messages.ERROR_CANT_UPDATE_DATABASE_WRITING", {profile.GetName()});
  profile.GetContext().State<TaskState>().databaseWriteLock = std::move(lock);
}

void ReleaseDatabaseWriteLock(RunContext& ctx) {
  ctx.State<TaskState>().databaseWriteLock.reset();
}

bool IsWritingDatabase(RunContext& ctx) {
  return ctx.State<TaskState>().databaseWriteLock != nullptr;
}

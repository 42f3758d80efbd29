#pragma once

#include "base/file_lock.h"
#include "config/profile.h"
#include "tasks/safe_points.h"

// Held by the one run that writes a profile's database. Readers need no lock: rows count when they are complete.
struct DatabaseWriteLock {
  explicit DatabaseWriteLock(const std::string& path) : file(FileLock::LockLater, path) {}

  FileLock file;
  NoForcedEnd noForcedEnd;
};

// Takes the write lock of a profile's database and keeps it for the run, which writes no other one. While another
// process writes the database, the run of a job or a command waits some minutes: jobs may begin together. Raises an
// error when that takes longer, and at once for pages.
void LockDatabaseForWriting(const Profile& profile);
void ReleaseDatabaseWriteLock(RunContext& ctx);
bool IsWritingDatabase(RunContext& ctx);  // the run has it

// Holds it as long as it lives.
class DatabaseWriting {
 public:
  explicit DatabaseWriting(const Profile& profile) : ctx(profile.GetContext()) { LockDatabaseForWriting(profile); }
  ~DatabaseWriting() { ReleaseDatabaseWriteLock(ctx); }
  DatabaseWriting(const DatabaseWriting&) = delete;

 private:
  RunContext& ctx;
};

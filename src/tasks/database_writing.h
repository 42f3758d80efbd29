#pragma once

#include <memory>

#include "foundation/file_lock.h"
#include "foundation/sstring.h"
#include "tasks/safe_points.h"

// How the processes that write a profile's database and those that read it keep out of each other's way.

// What a writer holds: the first lock from its beginning to its end; the second not while a report reads.
struct DatabaseWriteLock {
  explicit DatabaseWriteLock(const sstring& path) : writer(path + "_writer"), database(path) {}

  FileLock writer;
  FileLock database;
  NoForcedEnd noForcedEnd;
};

// Whether the process of this task is alive: it holds the task's lock file.
bool IsTaskRunning(RunContext& ctx, long taskId);

// Takes the write lock of the current profile's database and keeps it for the run. Raises the message
// (param1 = the profile) when another process writes the database. While the run has the lock, nothing ends it by
// force. Does nothing when the run has the lock already.
void LockDatabaseForWriting(RunContext& ctx,
                            const char* messageKey = "$lang_messages.ERROR_CANT_UPDATE_DATABASE_WRITING");
void ReleaseDatabaseWriteLock(RunContext& ctx);

// For a writer at a safe point, when IsReportWaiting: closes nothing itself, so call it with the database closed.
// Reports may read it now; returns when the last of them has ended.
void LetReportsRead(RunContext& ctx);

// For readers. Raises the message when another process is writing the database.
void CheckDatabaseWriteLock(RunContext& ctx,
                            const char* messageKey = "$lang_messages.ERROR_CANT_GENERATE_REPORT_WRITING");

// Leaves the id of this task in the database's main directory (a path that ends with "/"), for WaitForDatabaseReady.
void MarkDatabaseBeingWritten(RunContext& ctx, const sstring& databaseDirectory);

// Before a report reads the database in this directory. With real-time processing it waits until the writer has
// paused, and the writer goes on when the returned lock is destroyed; otherwise it raises an error while a task
// writes the database, and returns null.
std::unique_ptr<FileLock> WaitForDatabaseReady(RunContext& ctx, const sstring& databaseDirectory);

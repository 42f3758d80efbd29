#pragma once

#include <memory>

#include "foundation/sstring.h"

class FileLock;
class RunContext;

// How the processes that write a profile's database and those that read it keep out of each other's way.

// Whether the process of this task is alive: it holds the task's lock file.
bool IsTaskRunning(RunContext& ctx, long taskId);

// Takes the write lock of the current profile's database and keeps it for the run. Raises the message
// (param1 = the profile) when another process writes the database. Does nothing when the run has the lock.
void LockDatabaseForWriting(RunContext& ctx,
                            const char* messageKey = "$lang_messages.ERROR_CANT_UPDATE_DATABASE_WRITING");
void ReleaseDatabaseWriteLock(RunContext& ctx);
// Only looks: raises the message when another process holds the write lock.
void CheckDatabaseWriteLock(RunContext& ctx, const char* messageKey);

// Leaves the id of this task in the database's main directory (a path that ends with "/"), for the readers below.
void MarkDatabaseBeingWritten(RunContext& ctx, const sstring& databaseDirectory);

// Before a report reads the database in this directory. With real-time processing it waits until the writer has
// paused, and the writer goes on when the returned lock is destroyed; otherwise it raises an error while a task
// writes the database, and returns null.
std::unique_ptr<FileLock> WaitForDatabaseReady(RunContext& ctx, const sstring& databaseDirectory);

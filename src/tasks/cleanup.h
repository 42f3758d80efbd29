#pragma once

#include <cstdint>

class RunContext;

// Removal of what the processes of the installation leave behind. Any number of processes may clean at the same
// time, while others start and end: what a living task uses stays. Directories are given by their path below the
// installation's directory; a symbolic link is removed, never followed. Nothing here raises.

// The end of a run that went well: its progress shows as complete, and now and then everything below is cleaned.
void Cleanup(RunContext& ctx);
// Temporary files, old exports and sessions, and the IPC directory; at most once a minute for the installation.
void CleanTemporaryDirectories(RunContext& ctx);
// What was deleted so many seconds ago by MoveToDeleteMe, such as a database.
void EmptyTrash(int64_t keptFor);
// The IPC directory alone, at most once a minute.
void CleanIPCDirectory();

// The files below a directory that nobody has changed for so long, and the subdirectories that they leave empty. What
// has the id of a running task in its name, such as "Task<id>", stays with all that is in it.
void DeleteOldFilesRecursively(const char* directory, int64_t maximumAgeSeconds);
// The same with the time for which the preferences keep temporary files.
void CleanTemporaryFiles(RunContext& ctx, const char* directory);

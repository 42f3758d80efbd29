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
// The IPC directory alone, at most once a minute.
void CleanIPCDirectory(RunContext& ctx);

// The entries of a temporary directory in which nothing has changed for as long as the preferences keep them. The
// directory "Task<id>" of a running task stays.
void CleanTemporaryFiles(RunContext& ctx, const char* directory);
// The files below a directory that are older than this, and the subdirectories that they leave empty.
void DeleteOldFilesRecursively(RunContext& ctx, const char* directory, int64_t maximumAgeSeconds);

#pragma once

#include <cstdint>

#include "foundation/sstring.h"

class RunContext;

// Removal of what the processes of the installation leave behind. Any number of processes may clean at the same
// time; what a living task uses stays, and a symbolic link is removed, never followed. Nothing here raises.

// The clean-up at the end of a run.
void Cleanup(RunContext& ctx);
// Temporary files, old exports and sessions, and the IPC directory; at most once a minute for the installation.
void CleanTemporaryDirectories(RunContext& ctx);
// The IPC directory alone, at most once a minute.
void CleanIPCDirectory(RunContext& ctx);

// The entries of one temporary folder that are older than the preferences allow.
void CleanTemporaryFiles(RunContext& ctx, const sstring& directory);
// The files below a folder that are older than this, and the subfolders that are empty then.
void DeleteOldFilesRecursively(RunContext& ctx, const sstring& directory, int64_t maximumAgeSeconds);

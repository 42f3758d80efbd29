#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sstring.h"

// The processes of an installation exchange small files in its IPC directory. A name below stands for the file of
// that name there. A file that is written anew appears whole: who finds it can read it. Those of tasks have their names
// from task_files.h.

sstring GetIpcFilePath(const sstring& name);

// The text and a line end, in place of what the file held. Does nothing before the installation is known.
void WriteIpcFile(const sstring& name, std::string_view text);
// The same for what others can do without: a full disk keeps nobody from his reports.
void TryWriteIpcFile(const sstring& name, std::string_view text);
// What the file holds. Nothing when there is none, or only one that another user has left and that is closed to this
// one.
std::optional<std::string> ReadIpcFile(const sstring& name);
bool IpcFileExists(const sstring& name);
void DeleteIpcFile(const sstring& name);

// Whether a process holds the lock on this file.
bool CheckIpcFileLock(const sstring& name);

// The master process is the one that the user started; the processes that it starts end with it. The first call makes
// this process the master, unless it was started by one. 0 in CGI mode.
long AcquireMasterProcessLock();
void SetMasterProcessId(long pid);  // from the command line of a process that a master has started
long GetMasterProcessId();          // 0 while there is none
bool IsMasterProcess();

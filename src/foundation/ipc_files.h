#pragma once

#include <string_view>

#include "foundation/sstring.h"

class RunContext;

// The processes of an installation exchange small files in its IPC directory. A name below stands for the file of
// that name there. A file that is written anew appears whole: who finds it can read it.

sstring GetIpcFilePath(const sstring& name);
sstring GetTaskFilePrefix(long taskId);      // "Task-<id>-", the beginning of the names of a task's files
sstring GetTaskFilePathPrefix(long taskId);  // the same with the IPC directory

// The text and a line end, in place of what the file held. Does nothing before the installation is known.
void WriteIpcFile(RunContext& ctx, const sstring& name, std::string_view text);
// The text exactly, readable for this user only: requests and pages, which may hold passwords.
void WritePrivateIpcFile(RunContext& ctx, const sstring& name, std::string_view text);
void AppendToIpcFile(RunContext& ctx, const sstring& name, std::string_view text);  // adds a line end, too
sstring ReadIpcFile(RunContext& ctx, const sstring& name);                          // with its line end
bool IpcFileExists(RunContext& ctx, const sstring& name);
void DeleteIpcFile(RunContext& ctx, const sstring& name);
void RenameIpcFile(RunContext& ctx, const sstring& from, const sstring& to);

// Waits until the file is there; with a time-out, as long as "miscellaneous.ipc_timeout" allows (in seconds; 60 when
// not set), then raises an error.
void WaitForIpcFile(RunContext& ctx, const sstring& name, bool withTimeout = true);

// Whether a process holds the lock on this file, such as a task on its "Task-<id>-Lock".
bool CheckIpcFileLock(RunContext& ctx, const sstring& name);
// These wait ten seconds, then raise an error.
void WaitForIpcLockRelease(RunContext& ctx, const sstring& name);
void WaitForIpcLockToAppear(RunContext& ctx, const sstring& name);

// Makes this process a task that the others can see: its id is the process id, and it holds its lock file until it
// ends. Does nothing when the context has a task id already.
void RegisterTask(RunContext& ctx);

// The master process is the one that the user started; the processes that it starts end with it. The first call makes
// this process the master, unless it was started by one. 0 in CGI mode.
long AcquireMasterProcessLock(RunContext& ctx);
void SetMasterProcessId(long pid);  // from the command line of a process that a master has started
long GetMasterProcessId();          // 0 while there is none
bool IsMasterProcess();

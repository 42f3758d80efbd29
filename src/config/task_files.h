#pragma once

#include <string>
#include <string_view>

class RunContext;

// What a task tells the other processes of the installation, each in a file of its own in the IPC directory:
// "Task-<id>-Lock" and so on. The id is that of the process. When the task has ended, its lock file goes,
// after a minute if it was killed, and the others after ten, for whoever waits for a result; see tasks/cleanup.cpp.
enum class TaskFile {
  // Written when the task begins, and read for the list of tasks.
  Lock,       // held by the task until it ends: IsTaskRunning
  StartTime,  // in seconds since 1970; goes with the lock
  Pid,
  Username,  // of the user of the web interface who started it
  Profile,
  // Written by the task while it works, and read for the list of tasks or the page that shows its progress.
  WritingDB,        // "true" while it has the write lock of a database
  Status,           // the name of the step that has begun
  Progress,         // a .cfg file, written anew every second
  AutodetectingId,  // of the new profile for which the task looks for log formats
  ReportId,
  Complete,
  ErrorMessage,
  ErrorTraceback,
  // Written by the child for which the task waits, when it fails.
  ChildErrorMessage,
  // Written by who wants the task to end; the task removes it when it has.
  Cancel,
};

// "Task-12-Lock"
std::string GetTaskFileName(long taskId, TaskFile file);
std::string GetTaskFilePath(long taskId, TaskFile file);
// The task to which the file of this name in the IPC directory belongs; 0 for files of no task.
long GetTaskOfFile(std::string_view name);

// Makes this process a task that the others can see: its id is the process id, and it holds its lock file until it
// ends. Does nothing when the context has a task id already.
void RegisterTask(RunContext& ctx);
// Writes a file of the task that this process is; one that is not registered has none.
void WriteTaskFile(RunContext& ctx, TaskFile file, std::string_view text);
// The user of the web interface for whom the task works, if there is one.
void WriteTaskUser(RunContext& ctx);
// Whether the process of this task is alive: it holds the task's lock file.
bool IsTaskRunning(long taskId);

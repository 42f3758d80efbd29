#include "tasks/cleanup.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <map>
#include <string>
#include <vector>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/node_access.h"
#include "config/task_files.h"
#include "tasks/error_report.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

namespace {

constexpr int64_t secondsPerMinute = 60;
constexpr int64_t secondsPerDay = 86'400;

// An open directory whose path no symbolic link can lead elsewhere, not even one that appears meanwhile.
class OpenDirectory {
 public:
  // Below the installation's directory.
  explicit OpenDirectory(std::string_view path) : stream(fdopendir(OpenBelowInstallation(path))) {}
  // A subdirectory.
  OpenDirectory(const OpenDirectory& parent, const char* name)
      : stream(fdopendir(openat(parent.Descriptor(), name, flags | O_NOFOLLOW))) {}
  ~OpenDirectory() {
    if (stream) closedir(stream);
  }
  OpenDirectory(const OpenDirectory&) = delete;
  OpenDirectory& operator=(const OpenDirectory&) = delete;

  struct Entry {
    std::string name;
    bool isDirectory;
    int64_t age;  // seconds since the last change
  };
  std::vector<Entry> List() const {
    std::vector<Entry> entries;
    const time_t now = time(nullptr);
    if (stream) rewinddir(stream);
    while (dirent* entry = stream ? readdir(stream) : nullptr) {
      const std::string name = entry->d_name;
      struct stat info;
      if (name == "." || name == ".." || fstatat(Descriptor(), name.c_str(), &info, AT_SYMLINK_NOFOLLOW) != 0) continue;
      entries.push_back({name, S_ISDIR(info.st_mode), now - info.st_mtime});
    }
    return entries;
  }

  void DeleteFile(const std::string& name) const { unlinkat(Descriptor(), name.c_str(), 0); }
  // Only an empty one.
  void DeleteDirectory(const std::string& name) const { unlinkat(Descriptor(), name.c_str(), AT_REMOVEDIR); }

 private:
  static constexpr int flags = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

  static int OpenBelowInstallation(std::string_view path) {
    int directory = open(GetLogAnalysisInfoDirectory().c_str(), flags);
    while (directory >= 0 && !path.empty()) {
      const size_t end = std::min(path.find('/'), path.size());
      const int next = openat(directory, std::string(path.substr(0, end)).c_str(), flags | O_NOFOLLOW);
      close(directory);
      directory = next;
      path.remove_prefix(std::min(end + 1, path.size()));
    }
    return directory;
  }
  int Descriptor() const { return stream ? dirfd(stream) : -1; }

  DIR* stream;
};

// What carries the id of a running task in its name is that task's: "Task17", "SessionCalc/17", "tempindex_17_2".
// Unless it is older than the task, and has the number for another reason.
bool BelongsToRunningTask(const std::string& name, int64_t age) {
  constexpr const char* digits = "0123456789";
  for (size_t at = name.find_first_of(digits); at != name.npos; at = name.find_first_of(digits, at)) {
    const size_t end = std::min(name.find_first_not_of(digits, at), name.size());
    const long id = atol(name.c_str() + at);
    const int64_t ageOfTask = GetFileAgeSeconds(GetTaskFilePath(id, TaskFile::StartTime));
    if ((ageOfTask < 0 || age <= ageOfTask + 1) && IsTaskRunning(id)) return true;
    at = end;
  }
  return false;
}

void DeleteOldFiles(const OpenDirectory& directory, int64_t maximumAge) {
  for (const auto& [name, isDirectory, age] : directory.List()) {
    if ((!isDirectory && age <= maximumAge) || BelongsToRunningTask(name, age)) continue;
    if (!isDirectory) {
      directory.DeleteFile(name);
      continue;
    }
    DeleteOldFiles(OpenDirectory(directory, name.c_str()), maximumAge);
    // One that is empty but new was just made by somebody who is about to write into it.
    if (age > maximumAge) directory.DeleteDirectory(name);
  }
}

void DeleteTree(const OpenDirectory& parent, const OpenDirectory::Entry& entry) {
  if (!entry.isDirectory) return parent.DeleteFile(entry.name);
  const OpenDirectory directory(parent, entry.name.c_str());
  for (const OpenDirectory::Entry& below : directory.List()) DeleteTree(directory, below);
  parent.DeleteDirectory(entry.name);
}

// True for one process of the installation each minute.
bool ClaimThisMinute(const char* markerFile) {
  const int64_t age = GetFileAgeSeconds(GetIpcFilePath(markerFile));
  if (age >= 0 && age < secondsPerMinute) {
    DebugLine(Debug::Files, "Not cleaning up because the last cleanup was only ", age, " seconds ago");
    return false;
  }
  TryWriteIpcFile(markerFile, markerFile);
  return true;
}

struct IpcFile {
  std::string name;
  int64_t age;
};

// A task that has ended leaves the list of tasks after a minute, and its other files are kept for ten minutes, for
// whoever waits for its results. Its lock is held meanwhile: a new process with the same id waits for it.
void CleanTask(const OpenDirectory& directory, long task, const std::vector<IpcFile>& files) {
  const std::string lockFile = GetTaskFileName(task, TaskFile::Lock);
  const std::string startTimeFile = GetTaskFileName(task, TaskFile::StartTime);
  const auto lock =
      std::find_if(files.begin(), files.end(), [&](const IpcFile& file) { return file.name == lockFile; });
  const bool isListed = lock != files.end();
  if (isListed && lock->age <= secondsPerMinute) return;
  std::vector<std::string> doomed;
  for (const auto& [name, age] : files) {
    const int64_t keptFor = name != startTimeFile ? 10 * secondsPerMinute : isListed ? 0 : 30 * secondsPerDay;
    if (age > keptFor && name != lockFile) doomed.push_back(name);
  }
  const sstring lockPath = GetIpcFilePath(lockFile);
  if ((doomed.empty() && !isListed) || FileLock::SeemsLocked(lockPath)) return;
  FileLock::RemoveIfFree(lockPath, [&] {
    for (const std::string& name : doomed) directory.DeleteFile(name);
  });
}

// Files that belong to no task.
void CleanIpcFile(const OpenDirectory& directory, const IpcFile& file) {
  const auto& [name, age] = file;
  if (age <= 10 * secondsPerMinute || name.starts_with("Last")) return;
  if (name.starts_with("MasterProcessLock.") || name.ends_with("Lock") || name.ends_with(".lock")) {
    FileLock::RemoveIfFree(GetIpcFilePath(name));
    return;
  }
  // Earlier versions left requests there, with whatever people had typed.
  if (name.starts_with("HTTPRequest-") && age > secondsPerDay) directory.DeleteFile(name);
  // Results that nobody fetched, and what a process that was killed was about to write.
  if (name.starts_with("Task-") || name.starts_with(".")) directory.DeleteFile(name);
  // What servers tell of themselves at their start holds as long as they run.
  static constexpr std::string_view published[] = {"URL", "ServerPort", "ServerHostname", "Version",
                                                   "ManualParsingServerPort"};
  if (age > 30 * secondsPerDay && std::ranges::find(published, name) == std::end(published)) directory.DeleteFile(name);
}

void CleanIpcFiles() {
  const OpenDirectory directory("IPC");
  std::map<long, std::vector<IpcFile>> tasks;
  for (const auto& [name, isDirectory, age] : directory.List()) {
    if (!isDirectory) tasks[GetTaskOfFile(name)].push_back({name, age});
  }
  for (const auto& [task, files] : tasks) {
    if (task != 0) {
      Attempt([&, task = task, &files = files] { CleanTask(directory, task, files); });
      continue;
    }
    for (const IpcFile& file : files) Attempt([&] { CleanIpcFile(directory, file); });
  }
}

// What a process that was killed was about to put in the place of a settings file.
void DeleteAbandonedReplacements(const std::string& path) {
  const OpenDirectory directory(path);
  for (const auto& [name, isDirectory, age] : directory.List()) {
    if (!isDirectory && age > 10 * secondsPerMinute && IsHiddenSiblingName(name)) directory.DeleteFile(name);
  }
}

}  // namespace

void DeleteOldFilesRecursively(const char* directory, int64_t maximumAgeSeconds) {
  DebugLine(Debug::Files, "Cleaning up old files from directory ", directory);
  DeleteOldFiles(OpenDirectory(directory), maximumAgeSeconds);
}

void CleanTemporaryFiles(RunContext& ctx, const char* directory) {
  DeleteOldFilesRecursively(directory, GetOptionInt(ctx, "miscellaneous.temporary_files_lifespan", 7200));
}

void CleanIPCDirectory() {
  Attempt([&] {
    if (GetLogAnalysisInfoDirectory().empty() || !ClaimThisMinute("LastIPCCleanup")) return;
    DebugLine(Debug::Files, "Cleaning IPC directory");
    CleanIpcFiles();
  });
}

void EmptyTrash(int64_t keptFor) {
  Attempt([&] {
    const OpenDirectory trash("TemporaryFiles/DeleteMe");
    for (const OpenDirectory::Entry& entry : trash.List()) {
      if (entry.age >= keptFor) DeleteTree(trash, entry);
    }
  });
}

void CleanTemporaryDirectories(RunContext& ctx) {
  Attempt([&] {
    if (GetLogAnalysisInfoDirectory().empty() || !ClaimThisMinute("LastCleanup")) return;
    for (const char* directory : {"WebServerRoot/TempImages", "TempImages", "TempLogs", "TemporaryFiles"}) {
      CleanTemporaryFiles(ctx, directory);
    }
    for (const char* directory :
         {"WebServerRoot/csv_export", "WebServerRoot/graphs", "auth_sessions", "sessions_cache", "session_files"}) {
      DeleteOldFilesRecursively(directory, secondsPerDay);
    }
    DeleteOldFilesRecursively("WaitingMails", 7 * secondsPerDay);  // people are told of those that were lost
    for (const char* directory : {"", "profiles"}) DeleteAbandonedReplacements(directory);
    for (const OpenDirectory::Entry& database : OpenDirectory("Databases").List())
      DeleteAbandonedReplacements("Databases/" + database.name);
  });
  CleanIPCDirectory();
}

void Cleanup(RunContext& ctx) {
  EndTaskProgress(ctx);
  if (ctx.State<TaskState>().cleanTempFoldersAtEnd) CleanTemporaryDirectories(ctx);
}

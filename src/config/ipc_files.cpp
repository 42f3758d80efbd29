/*
 * Reads, writes and deletes the small files of the IPC directory, and settles which process is the
 * master. AcquireMasterProcessLock takes the number of this process unless one is known already,
 * and locks a file named after it. CompleteOwnArguments passes that number and the installation's
 * directory on to copies of the program.
 */
#include "config/ipc_files.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>

#include "base/debug_output.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/file_replacement.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/processes.h"
#include "base/system_facts.h"
#include "config/emergency_space.h"
#include "config/installation.h"

static std::atomic<long> masterProcessId = 0;  // read by the threads that watch it

sstring GetIpcFilePath(const sstring& name) {
  return GetLogAnalysisInfoDirectory() + "IPC/" + name;
}

static void Write(const sstring& name, std::string_view text) {
  if (GetLogAnalysisInfoDirectory().empty()) return;
  CreateDirectoryPath(GetIpcFilePath(""));
  FileReplacement file(GetIpcFilePath(name), 0666);
  file.SkipFlushToDisk();
  file.Write(text);
  file.Write("\n");
  file.Finish();
  DebugLine(Debug::Files, "Wrote ", text.size(), " bytes to IPC file: ", GetIpcFilePath(name));
}

void WriteIpcFile(const sstring& name, std::string_view text) {
  // Write begins a new replacement file at each call, so a second try starts from the beginning.
  WriteInEmergency([&] { Write(name, text); });
}

// Calls Write directly, so the emergency space is not given up for a file that others can do
// without.
void TryWriteIpcFile(const sstring& name, std::string_view text) {
  try {
    Write(name, text);
  } catch (const Error&) {
  }
}

std::optional<std::string> ReadIpcFile(const sstring& name) {
  const std::string path = GetIpcFilePath(name);
  // Only a refused permission counts as nothing here; other failures are left to ReadFileIfExists.
  if (access(path.c_str(), R_OK) != 0 && errno == EACCES) return {};
  return ReadFileIfExists(path);
}

bool IpcFileExists(const sstring& name) {
  return FileExists(GetIpcFilePath(name));
}

void DeleteIpcFile(const sstring& name) {
  DeleteFileRetry(GetIpcFilePath(name), false);
  DebugLine(Debug::Files, "Deleted IPC file: ", GetIpcFilePath(name));
}

bool CheckIpcFileLock(const sstring& name) {
  return FileLock::IsLocked(GetIpcFilePath(name));
}

long AcquireMasterProcessLock() {
  if (processSwitches.cgiMode) return 0;
  // Holds for a second call and for a process that was given the number of its master: neither
  // takes a new lock.
  if (masterProcessId != 0) return masterProcessId;
  masterProcessId = GetProcessId();
  sstring path = GetIpcFilePath("MasterProcessLock." + std::to_string(masterProcessId));
  LogToMessagesFile("We are master process; creating and locking " + path);
  CreateDirectoryPath(GetIpcFilePath(""));
  // Held until the process ends. A process of another container may have the same number: then its lock serves both.
  static FileLock lock(FileLock::LockLater, path);
  lock.AcquireSoon();
  return masterProcessId;
}

// What a copy of this program has to know. Nothing while there is no installation.
static void CompleteOwnArguments(std::vector<std::string>& arguments, bool independent) {
  const std::string& installation = GetLogAnalysisInfoDirectory();
  if (installation.empty()) return;
  const auto holds = [&](const char* argument) { return std::ranges::find(arguments, argument) != arguments.end(); };
  if (!holds("-laid")) arguments.insert(arguments.end(), {"-laid", installation});
  // This may make the present process the master. An independent copy gets no number.
  if (!independent) arguments.insert(arguments.end(), {"-mpi", std::to_string(AcquireMasterProcessLock())});
  if (holds("-v")) return;
  std::string letters = GetDebugLetters();
  std::erase(letters, 'g');  // the banner
  arguments.insert(arguments.end(), {"-v", letters.empty() ? "0" : letters});
}

// The initialiser runs during static initialisation and sets the function; the variable exists
// only to make that happen.
static const bool isRegistered = [] {
  completeOwnArguments = CompleteOwnArguments;
  return true;
}();

void SetMasterProcessId(long pid) {
  masterProcessId = pid;
}

long GetMasterProcessId() {
  return masterProcessId;
}

// False while no master is known, since no process of a user has the number 0.
bool IsMasterProcess() {
  return masterProcessId == GetProcessId();
}

/*
 * Asks servers to make room through a request file and tells by the update lock whether the
 * request still counts.
 */
#include "tasks/running_update.h"

#include "base/file_lock.h"
#include "config/installation.h"
#include "config/ipc_files.h"

// Counts only while an update runs: one that was killed leaves it.
static constexpr const char* requestFile = "Updating";

std::string GetUpdateLockPath() {
  return GetLogAnalysisInfoDirectory() + "Locks/update_phase.lock";
}

std::string GetServersLockPath() {
  return GetLogAnalysisInfoDirectory() + "Locks/web_servers.lock";
}

bool IsUpdateRunning() {
  return FileLock::SeemsLocked(GetUpdateLockPath());
}

bool AreServersInTheWay() {
  return IpcFileExists(requestFile) && IsUpdateRunning();
}

void AskServersToEnd() {
  // Leaves the request only, without waiting for the servers to end.
  WriteIpcFile(requestFile, "UPDATING");
}

void LetServersStart() {
  DeleteIpcFile(requestFile);
}

#include "tasks/running_update.h"

#include "base/file_lock.h"
#include "base/installation.h"
#include "base/ipc_files.h"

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

void AskServersToEnd(RunContext& ctx) {
  WriteIpcFile(ctx, requestFile, "UPDATING");
}

void LetServersStart(RunContext& ctx) {
  DeleteIpcFile(ctx, requestFile);
}

#include "tasks/running_update.h"

#include "foundation/file_lock.h"
#include "foundation/installation.h"
#include "foundation/ipc_files.h"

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

/*
 * Empties the trash, cleans temporary directories at intervals and, when asked to, ends the
 * process on a request file or when its master process is gone.
 */
#include "tasks/periodic_tasks.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <ctime>

#include "base/debug_output.h"
#include "base/file_lock.h"
#include "base/system_facts.h"
#include "config/hooks.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/node_access.h"
#include "config/run_context.h"
#include "tasks/cleanup.h"
#include "tasks/safe_points.h"

bool IsMasterProcessAlive(long pid) {
  return CheckIpcFileLock("MasterProcessLock." + std::to_string(pid));
}

void ExitIfMasterProcessGone() {
  const long master = GetMasterProcessId();
  if (processSwitches.cgiMode || master == 0 || IsMasterProcess()) return;
  // Only ESRCH says that there is no such process; another error, such as a missing permission,
  // does not prove that the master is gone.
  if (getpgid(static_cast<pid_t>(master)) >= 0 || errno != ESRCH) return;
  if (processSwitches.debug) {
    printf("Master process (%ld) does not exist; exiting [WE ARE %ld]\n", master, GetProcessId());
  }
  EndProcessSoon();
}

void DoPeriodicTasks(RunContext& ctx, bool handleRequests) {
  tzset();  // somebody may have changed the time zone of the machine
  // Somebody may still read what was deleted, and pages put there what they need until their end.
  const int longestPage = GetOptionInt(ctx, "miscellaneous.ipc_timeout", 0);
  EmptyTrash(std::max(longestPage, 60));
  static std::atomic<time_t> lastCleanup = 0;
  const time_t now = time(nullptr);
  // As lastCleanup starts from 0, the first call in a process cleans up at once, later ones after
  // more than 3600 seconds.
  if (now - lastCleanup > 3600) {
    CleanTemporaryDirectories(ctx);
    lastCleanup = now;
  }
  if (!handleRequests) return;
  for (const char* request : {"Terminate", "DieServer"}) {
    if (!IpcFileExists(request)) continue;
    if (hooks.expandText) DebugLine(Debug::Background, hooks.expandText(ctx, "$lang_messages.MSG_TERMINATING_SERVER"));
    // EndProcessSoon returns while unfinished work holds the process, so a request left in place
    // would be handled again at the next call.
    DeleteIpcFile(request);
    WriteIpcFile("Killed", "Killed");
    EndProcessSoon();
  }
  ExitIfMasterProcessGone();
}

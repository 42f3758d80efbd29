#include <poll.h>
#include <signal.h>
#include <sys/wait.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/processes.h"
#include "base/standard_output.h"
#include "base/system_facts.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "tasks/error_report.h"
#include "tasks/periodic_tasks.h"
#include "tasks/running_update.h"
#include "tasks/scheduler.h"
#include "tasks/task_log.h"
#include "web/run_web_server.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int statusOfFailedRun = 255;
constexpr int hasMadeRoom = -1;  // in place of the status of a server that had to end because of an update

volatile sig_atomic_t isAskedToEnd = 0;

void HandleEndSignal(int) {
  isAskedToEnd = 1;
}

// Signals come only while the process waits, so that none is missed.
void TakeSignals() {
  struct sigaction action = {};
  action.sa_handler = HandleEndSignal;
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGTERM, SIGINT}) {
    sigaction(signal, &action, nullptr);
    sigaddset(&signals, signal);
  }
  sigaddset(&signals, SIGCHLD);
  sigprocmask(SIG_BLOCK, &signals, nullptr);
}

void WaitForSignal(std::chrono::nanoseconds atMost = 1s) {
  const timespec longest = {.tv_sec = atMost / 1s, .tv_nsec = atMost % 1s / 1ns};
  sigset_t none;
  sigemptyset(&none);
  ppoll(nullptr, 0, &longest, &none);
}

// Nothing that goes wrong here may end the server.
void DoRegularWork(RunContext& ctx) {
  try {
    RunScheduler(ctx, time(nullptr));
    DoPeriodicTasks(ctx, true);
    FlushStandardOutput();
  } catch (const Error& error) {
    ReportError(ctx, error);
  }
}

// The first process of a container gets the children of all processes that end before them.
void CollectOrphans(pid_t server) {
  siginfo_t ended = {};
  while (getpid() == 1 && waitid(P_ALL, 0, &ended, WEXITED | WNOHANG | WNOWAIT) == 0 && ended.si_pid != 0 &&
         ended.si_pid != server) {
    waitpid(ended.si_pid, nullptr, WNOHANG);
  }
}

// Returns the exit status of the server, 128 + n when signal n ended it, or hasMadeRoom.
int WaitForServer(RunContext& ctx, pid_t server, bool isOnTrial) {
  constexpr int mostRequests = 10;  // one each second; pages that are being made get five
  int status = 0;
  bool makesRoom = false;
  for (int requests = 0; waitpid(server, &status, WNOHANG) == 0;) {
    const bool isTrialOver = isOnTrial && !IsUpdateRunning();
    makesRoom = makesRoom || isTrialOver || AreServersInTheWay();
    if (isAskedToEnd || makesRoom) kill(server, ++requests > mostRequests ? SIGKILL : SIGTERM);
    DoRegularWork(ctx);
    CollectOrphans(server);
    WaitForSignal();
  }
  if (makesRoom) return hasMadeRoom;  // the update may have ended before the server
  return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

// One that ends again and again must not keep the machine busy.
void WaitBeforeRestart(std::chrono::seconds pause) {
  for (const auto end = Clock::now() + pause; Clock::now() < end && !isAskedToEnd;) WaitForSignal();
}

// The server has ended while the program is updated. The next one, of the new version if all is well, is on trial: when
// the update has ended, this process becomes the version that has stayed.
void MakeRoomForUpdate(RunContext& ctx, FileLock& files) {
  const bool hasFailed = IsUpdateRunning() && !AreServersInTheWay();
  files.Release();
  while (!isAskedToEnd && (hasFailed ? IsUpdateRunning() : AreServersInTheWay())) {
    DoRegularWork(ctx);
    WaitForSignal(100ms);
  }
  if (isAskedToEnd) exit(0);
  files.Acquire();  // when all files are in place
  if (!IsUpdateRunning()) StartAgain();
}

}  // namespace

void SuperviseSubordinateServer(RunContext& ctx, const std::vector<std::string>& words) {
  TakeSignals();
  for (const char* file : {"Terminate", "DieServer", "Killed"}) DeleteIpcFile(file);
  CreateDirectoryPath(GetLogAnalysisInfoDirectory() + "Locks");
  FileLock files(GetServersLockPath(), FileLock::Shared);
  std::vector<std::string> arguments = {"subordinate", "-ws", "t"};
  arguments.insert(arguments.end(), words.begin(), words.end());

  std::chrono::seconds pause = 0s;
  for (bool isOnTrial = false;;) {
    const Clock::time_point start = Clock::now();
    const int status = WaitForServer(ctx, static_cast<pid_t>(StartOwnProcess(arguments)), isOnTrial);
    if (!isAskedToEnd && (isOnTrial || status == hasMadeRoom || AreServersInTheWay())) {
      MakeRoomForUpdate(ctx, files);
      isOnTrial = true;
      continue;
    }

    // A server that could not start has told why, and would fail again.
    if (status == 0 || isAskedToEnd || status == statusOfFailedRun) {
      FlushStandardOutput();
      exit(isAskedToEnd ? 0 : status);
    }

    PrintServerMessage(ctx, "$lang_messages.MSG_SERVER_TERMINATED_RESTARTING");
    WriteTaskLogLine("RESTART_SERVER");
    pause = Clock::now() - start > 60s ? 0s : std::clamp<std::chrono::seconds>(2 * pause, 1s, 30s);
    WaitBeforeRestart(pause);
  }
}

#pragma once

#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>

// Runs the body in a process of its own and kills it at the nth call of the system, so that a test can try each moment
// at which files may be left half done. False when the body came to its end before.
inline bool RunUntilCall(int systemCall, const std::function<void()>& body) {
  const pid_t pid = fork();
  if (pid == 0) {
    ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    raise(SIGSTOP);
    body();
    _exit(0);
  }
  int status = 0;
  waitpid(pid, &status, 0);
  for (int stops = 2 * systemCall; stops > 0 && WIFSTOPPED(status); stops--) {  // each call stops twice
    ptrace(PTRACE_SYSCALL, pid, nullptr, nullptr);
    waitpid(pid, &status, 0);
  }
  if (!WIFSTOPPED(status)) return false;
  kill(pid, SIGKILL);
  waitpid(pid, &status, 0);
  return true;
}

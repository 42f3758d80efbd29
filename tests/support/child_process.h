#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <functional>

// Runs the body in a process of its own, which ends with the status that the body returns.
inline pid_t StartProcess(const std::function<int()>& body) {
  const pid_t pid = fork();
  if (pid == 0) _exit(body());
  return pid;
}

// The wait status: 0 when the body returned 0.
inline int WaitForProcess(pid_t pid) {
  int status = -1;
  waitpid(pid, &status, 0);
  return status;
}

#pragma once

#include <sys/resource.h>

#include <csignal>

// As long as it lives, files cannot grow beyond this size: writing fails as on a full disk.
class FullDisk {
 public:
  explicit FullDisk(rlim_t largestFile) {
    getrlimit(RLIMIT_FSIZE, &before);
    rlimit lowered = {largestFile, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &lowered);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, previous);
  }

 private:
  void (*previous)(int) = signal(SIGXFSZ, SIG_IGN);
  rlimit before;
};

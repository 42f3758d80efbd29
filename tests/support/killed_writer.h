#pragma once

#include <csignal>
#include <cstdint>
#include <functional>
#include <iostream>
#include <vector>

#include "base/errors.h"
#include "base/sstring.h"
#include "support/child_process.h"

using Report = std::function<void(uint32_t)>;

// Runs a writer without end in a process of its own and kills it when it has reported so many times, wherever it is
// then. Returns all that it reported. `meanwhile` runs while it writes.
inline std::vector<uint32_t> RunAndKill(const std::function<void(const Report&)>& writer, size_t reportsBeforeKill,
                                        const std::function<void()>& meanwhile = {}) {
  int ends[2];
  if (pipe(ends) != 0) return {};
  pid_t process = StartProcess([&] {
    try {
      writer([&](uint32_t number) { (void)!write(ends[1], &number, sizeof number); });
    } catch (const Error& error) {
      std::cerr << error.what() << std::endl;
    }
    return 1;
  });
  close(ends[1]);
  if (meanwhile) meanwhile();
  std::vector<uint32_t> reports;
  auto readReport = [&] {
    uint32_t number;
    bool isThere = read(ends[0], &number, sizeof number) == sizeof number;
    if (isThere) reports.push_back(number);
    return isThere;
  };
  while (reports.size() < reportsBeforeKill && readReport()) {
  }
  kill(process, SIGKILL);
  WaitForProcess(process);
  while (readReport()) {
  }
  close(ends[0]);
  return reports;
}

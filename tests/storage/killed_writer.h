#pragma once

#include <csignal>
#include <cstdint>
#include <functional>
#include <iostream>
#include <vector>

#include "foundation/sstring.h"
#include "support/child_process.h"

using Report = std::function<void(uint32_t)>;

// Runs a writer without end in a process of its own, does something meanwhile and kills it. Returns what the writer
// reported until then.
inline std::vector<uint32_t> RunAndKill(const std::function<void(const Report&)>& writer,
                                        const std::function<void()>& meanwhile) {
  int ends[2];
  if (pipe(ends) != 0) return {};
  pid_t process = StartProcess([&] {
    try {
      writer([&](uint32_t number) { (void)!write(ends[1], &number, sizeof number); });
    } catch (const sstring& message) {
      std::cerr << message << std::endl;
    }
    return 1;
  });
  close(ends[1]);
  meanwhile();
  kill(process, SIGKILL);
  WaitForProcess(process);
  std::vector<uint32_t> reports;
  for (uint32_t number; read(ends[0], &number, sizeof number) > 0;) reports.push_back(number);
  close(ends[0]);
  return reports;
}

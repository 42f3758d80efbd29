#include "base/growing_logs.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <thread>
#include <vector>

#include "support/scratch_directory.h"

// Several processes write at the same time, and all may find the log too large.
TEST(GrowingLogs, FillNoDiskAndLoseNoLine) {
  const ScratchDirectory directory;
  const std::string path = directory + "log", line = "0123456789\n";
  const auto writeLines = [&] {
    for (int i = 0; i < 40; i++) AppendLogLine(path, line, 2'000);
  };
  std::vector<std::thread> writers;
  for (int i = 0; i < 8; i++) writers.emplace_back(writeLines);
  for (std::thread& writer : writers) writer.join();
  const std::string text = directory.Read("log.1") + directory.Read("log");
  EXPECT_EQ(std::ranges::count(text, '\n'), 320);

  for (int i = 0; i < 10; i++) writeLines();
  EXPECT_LT((directory.Read("log.1") + directory.Read("log")).size(), 4'100u);
}

TEST(GrowingLogs, HaveNoHalfLines) {
  const ScratchDirectory directory;
  const std::string path = directory + "log", line = "0123456789\n";
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  const rlimit lowered = {25, before.rlim_max};
  const auto previous = signal(SIGXFSZ, SIG_IGN);  // a limit on the size of files then fails like a full disk
  setrlimit(RLIMIT_FSIZE, &lowered);
  for (int i = 0; i < 4; i++) AppendLogLine(path, line);
  setrlimit(RLIMIT_FSIZE, &before);
  signal(SIGXFSZ, previous);
  AppendLogLine(path, line);
  EXPECT_EQ(directory.Read("log"), line + line + line);
}

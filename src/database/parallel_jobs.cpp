#include "database/parallel_jobs.h"

#include <algorithm>
#include <atomic>
#include <thread>

#include "base/errors.h"
#include "base/threads.h"

void RunJobs(const std::vector<Job>& jobs) {
  std::atomic<size_t> next = 0;
  const size_t numThreads = std::min<size_t>(jobs.size(), std::thread::hardware_concurrency());
  RunSideBySide(numThreads, [&](size_t) {
    TranslateExceptions([&] {
      for (size_t job; (job = next++) < jobs.size();) jobs[job]();
    });
  });
}

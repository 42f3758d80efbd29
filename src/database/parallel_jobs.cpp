/*
 * Threads draw job numbers from one shared counter, so none runs twice and a long job holds up
 * only its thread.
 */
#include "database/parallel_jobs.h"

#include <algorithm>
#include <atomic>

#include "base/errors.h"
#include "base/threads.h"

void RunJobs(const std::vector<Job>& jobs) {
  std::atomic<size_t> next = 0;
  RunSideBySide(std::min(jobs.size(), GetThreadCount()), [&](size_t) {
    TranslateExceptions([&] {
      for (size_t job; (job = next++) < jobs.size();) jobs[job]();
    });
  });
}

#include <benchmark/benchmark.h>

#include "base/errors.h"
#include "base/threads.h"
#include "config/installation.h"
#include "config/process_state.h"
#include "tasks/cleanup.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

namespace {

struct Task {
  Task() {
    EnableThreads();
    processSwitches.background = true;
    state.SetUpRoot(ctx);
    GetTaskProgress(ctx);
    StartProgressStep(ctx, "reading_log_data", 1e9);
  }

  ProcessState state;
  RunContext ctx{state};
};

// What a loop pays for each item that it reports.
void ProgressPerItem(benchmark::State& state) {
  Task task;
  TaskProgress& progress = GetTaskProgress(task.ctx);
  double position = 0;
  for (auto _ : state) {
    progress.SetPosition(position++);
    progress.AddLogBytes(200);
    StopIfCancelled();
  }
}
BENCHMARK(ProgressPerItem);

void ProgressStep(benchmark::State& state) {
  Task task;
  for (auto _ : state) StartProgressStep(task.ctx, "reading_log_data", 1);
}
BENCHMARK(ProgressStep);

// An error that is handled, with all who are told of it.
void RaisedError(benchmark::State& state) {
  Task task;
  for (auto _ : state) {
    try {
      throw PlainError("The disk is full");
    } catch (const Error&) {
    }
  }
}
BENCHMARK(RaisedError);

// The clean-up that most processes look for at their end, and find done.
void CleanupDoneBefore(benchmark::State& state) {
  Task task;
  for (auto _ : state) CleanTemporaryDirectories(task.ctx);
}
BENCHMARK(CleanupDoneBefore);

}  // namespace

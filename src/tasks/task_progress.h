#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <ctime>
#include <mutex>
#include <string_view>
#include <thread>
#include <vector>

#include "base/sstring.h"
#include "config/run_context.h"
#include "tasks/progress_file.h"
#include "tasks/progress_steps.h"

// The progress of a long task. A thread of its own writes it at intervals: to the progress file, which the
// web interface reads, and as one line on a terminal. The task itself only stores numbers.
class TaskProgress {
 public:
  // Starts the reporting. Registers the process as a task when it is not one yet.
  explicit TaskProgress(RunContext& ctx);
  // Stops the reporting; the progress file stays.
  ~TaskProgress();
  TaskProgress(const TaskProgress&) = delete;
  TaskProgress& operator=(const TaskProgress&) = delete;

  // Ends the display: completes the last step, writes the file once more and stops the reporting.
  void Clear();

  // --- For every block and every item: each costs a plain store. Only the task's own thread calls them.
  void SetPosition(double value) { position.store(value, std::memory_order_relaxed); }  // within the current step
  void AddLogLines(uint64_t n) { Add(logLines, n); }
  void AddLogBytes(uint64_t n) { Add(logBytes, n); }
  void AddDownloadedBytes(uint64_t n) { Add(downloadedBytes, n); }

  uint64_t GetLogLines() const { return logLines.load(std::memory_order_relaxed); }
  uint64_t GetLogBytes() const { return logBytes.load(std::memory_order_relaxed); }
  time_t GetStartTime() const { return startTime; }

  // --- The current step. Nothing happens without one.
  void SetStepDescription(std::string_view text);
  void SetStepLabel(std::string_view text);
  void SetStepMaximum(double maximum);

  // Replaces the list of steps by the one that a script describes.
  void SetStepDetails(ConfigNode* info);
  // Shows the counters of the log data whatever the task is.
  void ShowLogDetails();

  // Puts an error into the progress file and returns when it stands there, after five seconds at the latest.
  void PostMessageAndWait(const sstring& message, const sstring& traceback);

 private:
  friend void DefineProgressSteps(RunContext& ctx, const std::vector<sstring>& names);
  friend void StartProgressStep(RunContext& ctx, const char* name, double maximum);
  friend void FinishProgressStep(RunContext& ctx, const char* name);

  static void Add(std::atomic<uint64_t>& counter, uint64_t n) {
    counter.store(counter.load(std::memory_order_relaxed) + n, std::memory_order_relaxed);
  }

  // What the reporting thread does.
  void ProgressThreadMain();
  void WriteProgressFile(std::unique_lock<std::mutex>& lock);
  ProgressSnapshot TakeSnapshot();
  void Stop();
  void WriteAtOnce();  // with the mutex held

  std::atomic<double> position = 0;
  std::atomic<uint64_t> logLines = 0;
  std::atomic<uint64_t> logBytes = 0;
  std::atomic<uint64_t> downloadedBytes = 0;

  // Set before the thread starts.
  const time_t startTime = time(nullptr);
  std::chrono::milliseconds interval;  // between two writes
  sstring progressFilePath;            // "" in a process that belongs to no installation
  bool printsLine = false;             // also shows the progress as a line on standard output
  bool printsTime = false;             // the lines of the run begin with the time
  long subprocessNumber = 0;           // 0 in the main run

  std::mutex mutex;                 // guards what follows
  std::condition_variable wake;     // the reporting thread has something to do before the interval is over
  std::condition_variable written;  // the file is up to date
  ProgressSnapshot shown;           // all that does not change by itself
  unsigned writesWanted = 0;        // how often somebody could not wait for the interval
  unsigned writesDone = 0;          // the last of these that the file shows
  bool stopping = false;

  // The state at the last write, for the rates. Of the reporting thread only.
  std::chrono::steady_clock::time_point lastWrite = std::chrono::steady_clock::now();
  ProgressSnapshot::Rates countsAtLastWrite;

  std::thread thread;
};

// The context's progress; null when the run reports none.
TaskProgress* FindTaskProgress(RunContext& ctx);
// The same, made when the run has none yet.
TaskProgress& GetTaskProgress(RunContext& ctx);
// Ends the progress display of the run.
void EndTaskProgress(RunContext& ctx);

// --- Steps of the run's task. Nothing happens in a run that reports no progress.
// Declares the steps in advance, so that the meter knows from the start how many there are.
void DefineProgressSteps(RunContext& ctx, const std::vector<sstring>& names);
// Begins a step and finishes the one before it. The maximum is the position at which the step is complete
// (bytes to read, items to process); 0 or -1 leaves the one the step has.
void StartProgressStep(RunContext& ctx, const char* name, double maximum);
void FinishProgressStep(RunContext& ctx, const char* name);
sstring GetProgressStepLabel(RunContext& ctx, const char* name);

// The reporting thread of TaskProgress. It has no context and touches no node: all it shows was copied before.

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "base/debug_output.h"
#include "base/file_replacement.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

using std::chrono::steady_clock;

namespace {

// Readers find the old text or the new one. What cannot be written now is written at the next interval.
void ReplaceProgressFile(const sstring& path, std::string_view text) {
  // The text goes to a second file beside the old one and takes its place only when all bytes are
  // written and close reports no error. Otherwise, as on a full disk, the second file is removed.
  const sstring newPath = path + "Writing";
  const int file = open(newPath.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  if (file < 0) return;
  const bool isComplete = write(file, text.data(), text.size()) == static_cast<ssize_t>(text.size());
  if (close(file) != 0 || !isComplete || PutInPlaceWithoutFlush(newPath, path) != 0) unlink(newPath.c_str());
}

int GetTerminalWidth() {
  // One column goes to the blank that PrintProgressLine puts in front, so 80 columns leave 79. A
  // terminal may report 0 columns, which must not become -1.
  winsize size;
  return ioctl(STDIN_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col > 1 ? size.ws_col - 1 : 79;
}

void PrintProgressLine(const ProgressSnapshot& snapshot, long subprocessNumber, bool withTime, bool isLast) {
  const std::string prefix = subprocessNumber ? "{" + std::to_string(subprocessNumber) + "} " : "";
  const int width = GetTerminalWidth() - (withTime ? 24 : 0) - static_cast<int>(prefix.size());
  std::string line = " ";
  if (withTime) line.append("[").append(GetCurrentTimeString()).append("]: ");
  line += prefix + FormatProgressLine(snapshot, width);
  // On a terminal the next line takes the place of this one.
  line += withTime || isLast || !isatty(STDOUT_FILENO) ? '\n' : '\r';
  fwrite(line.data(), 1, line.size(), stdout);
  fflush(stdout);
}

}  // namespace

void TaskProgress::ProgressThreadMain() {
  std::unique_lock lock(mutex);
  while (true) {
    // Read before the write, which releases the lock: a stop that comes meanwhile ends the wait
    // below at once and gets its own last round.
    const bool isLast = stopping;
    // A task that has no steps to show needs no last word.
    if (!isLast || !shown.steps.All().empty()) WriteProgressFile(lock);
    if (isLast) return;
    const auto nextWrite = steady_clock::now() + interval;
    const auto pause = std::clamp(interval / 10, std::chrono::milliseconds(10), std::chrono::milliseconds(500));
    const auto isWanted = [this] { return stopping || writesDone != writesWanted; };
    // Waits in short pauses, such as 200 milliseconds for an interval of 2 seconds, to look for
    // requests in between. A wanted write or a stop ends the wait early. The lock is released for
    // the look, so that the task need not wait for it.
    while (!wake.wait_for(lock, pause, isWanted) && steady_clock::now() < nextWrite) {
      lock.unlock();
      LookForTaskRequests(shown.taskId);
      lock.lock();
    }
  }
}

// Needs the lock, since it changes what is shown and the counts that the next rates start from.
ProgressSnapshot TaskProgress::TakeSnapshot() {
  if (ProgressStep* step = shown.steps.Current()) step->value = position.load(std::memory_order_relaxed);
  shown.now = time(nullptr);
  shown.logLines = logLines;
  shown.logBytes = logBytes;
  shown.downloadedBytes = downloadedBytes;

  const auto now = steady_clock::now();
  const uint64_t elapsed = std::chrono::duration_cast<std::chrono::microseconds>(now - lastWrite).count();
  const auto rate = [&](uint64_t count, uint64_t before) {
    // The time is in microseconds: 5000 more lines in 2 seconds give 5000 * 1000000 / 2000000 =
    // 2500 a second.
    return elapsed ? (count - before) * 1'000'000 / elapsed : 0;
  };
  shown.currentRates = {rate(shown.logLines, countsAtLastWrite.lines), rate(shown.logBytes, countsAtLastWrite.bytes)};
  shown.maximumRates.lines = std::max(shown.maximumRates.lines, shown.currentRates.lines);
  shown.maximumRates.bytes = std::max(shown.maximumRates.bytes, shown.currentRates.bytes);
  countsAtLastWrite = {shown.logLines, shown.logBytes};
  lastWrite = now;
  return shown;
}

void TaskProgress::WriteProgressFile(std::unique_lock<std::mutex>& lock) {
  const ProgressSnapshot snapshot = TakeSnapshot();
  // Noted before the lock is released: a write wanted during the output is not covered by this
  // snapshot, so writesDone must differ from writesWanted then and cause another round.
  const unsigned shownWrites = writesWanted;
  const bool isLast = stopping;
  lock.unlock();
  LogToMessagesFile("Generating progress display");
  if (!progressFilePath.empty()) ReplaceProgressFile(progressFilePath, FormatProgressFile(snapshot));
  if (printsLine && snapshot.steps.IsDefined() && snapshot.steps.ReportedIndex() >= 0)
    PrintProgressLine(snapshot, subprocessNumber, printsTime, isLast);
  LogToMessagesFile("Generated progress display");
  lock.lock();
  writesDone = shownWrites;
  written.notify_all();
}

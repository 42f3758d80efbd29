#pragma once

#include <atomic>
#include <cstdint>

#include "tasks/task_progress.h"

// A step of a task that sends rows to a server, in parts. Several threads send those of one part.
class UploadProgress {
 public:
  UploadProgress(RunContext& ctx, const char* step, int numParts) : progress(FindTaskProgress(ctx)) {
    StartProgressStep(ctx, step, numParts);
  }
  void StartPart(uint64_t numRows) {
    part++;
    rowsOfPart = numRows;
    sentRows = 0;
  }
  void AddRows(uint64_t count) {
    const uint64_t sent = sentRows += count;
    if (progress) progress->SetPosition(part + static_cast<double>(sent) / static_cast<double>(rowsOfPart));
  }

 private:
  TaskProgress* const progress;  // null in a run that shows none
  int part = -1;
  uint64_t rowsOfPart = 0;
  std::atomic<uint64_t> sentRows = 0;
};

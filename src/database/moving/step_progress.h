#pragma once

#include <cstdint>

#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

// A step of a task that moves a database: shows how far it is, and ends the task there when the user has cancelled it.
class StepProgress {
 public:
  StepProgress(RunContext& ctx, const char* step, uint64_t maximum) : ctx(ctx), progress(FindTaskProgress(ctx)) {
    StartProgressStep(ctx, step, static_cast<double>(maximum));
  }
  void Reach(uint64_t position) {
    StopIfCancelled();
    if (progress) progress->SetPosition(static_cast<double>(position));
  }

 private:
  RunContext& ctx;
  TaskProgress* progress;  // null in a run that shows none
};

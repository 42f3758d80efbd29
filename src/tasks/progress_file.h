#pragma once

#include <cstdint>
#include <string>

#include "tasks/progress_steps.h"

// What a task shows of itself at one moment.
struct ProgressSnapshot {
  long taskId = 0;
  sstring majorTask;
  sstring label;
  ProgressSteps steps;
  time_t now = 0;
  time_t startTime = 0;

  bool showLogDetails = false;
  uint64_t logLines = 0;
  uint64_t logBytes = 0;
  uint64_t downloadedBytes = 0;
  struct Rates {
    uint64_t lines = 0;
    uint64_t bytes = 0;
  };
  Rates currentRates;  // per second, since the last write
  Rates maximumRates;

  bool hasError = false;
  sstring errorMessage;
  sstring errorTraceback;
};

// How much of the whole task is done, from 0 to 1.
double GetOverallFraction(const ProgressSteps& steps);

// The text of the progress file: a .cfg file, readable whatever the texts in it hold.
std::string FormatProgressFile(const ProgressSnapshot& snapshot);

// The progress as one line of exactly `width` columns.
std::string FormatProgressLine(const ProgressSnapshot& snapshot, int width);

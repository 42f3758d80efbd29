#pragma once

#include <cstdint>

class RunContext;

// What became of the lines of a run.
struct LineCounts {
  uint64_t lines = 0;
  uint64_t accepted = 0;   // entries, also those that scripts put together from several lines
  uint64_t collected = 0;  // lines of which a script kept something for such an entry
  // Lines that gave nothing.
  uint64_t headers = 0;  // header lines, comments and blank lines
  uint64_t rejectedByFormat = 0;
  uint64_t rejectedByDate = 0;  // without a usable date and time
  uint64_t rejectedByFilter = 0;

  LineCounts& operator+=(const LineCounts& other);
};

// Tells the user on the standard error stream how many lines gave entries, and what the others were. A run that does
// not show its progress says nothing when there are no others than headers.
void ReportLineCounts(RunContext& ctx, const LineCounts& counts);

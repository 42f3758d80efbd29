#pragma once

#include <cstdint>

class Profile;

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
  // Of these, lines that came before the first entry, were passed over by the script that parses the log, and are also
  // unknown to the expression by which its format is detected.
  uint64_t unknown = 0;

  uint64_t CountUnreadable() const { return rejectedByFormat + rejectedByDate; }
  LineCounts& operator+=(const LineCounts& other);
};

// Tells the user how many lines gave entries, and on the standard error stream what the others were if they are more
// than headers. With "-v 0" he hears only of lines that should have given one.
void ReportLineCounts(Profile& profile, const LineCounts& counts);

#pragma once

#include <string_view>
#include <vector>

#include "loading/line_counts.h"

// What handles the lines of a log.
class LineHandler {
 public:
  virtual ~LineHandler() = default;
  // A new file begins: its name may tell the date of its lines. Of a file whose beginning an earlier run has read, that
  // beginning may say what the columns of the other lines are.
  virtual void BeginLogFile(std::string_view pathname, std::string_view skippedBeginning) = 0;
  // The text that comes next was written at this time at the latest, in seconds since 1970; 0: nobody knows.
  virtual void SetLatestTime(int64_t time) = 0;
  // The file that has begun lies on this machine, and all of its text comes now: others may read it themselves.
  virtual void BeginWholeFile() {}
  // Handles the lines of a text, which is so long, and may change it. What is no whole line yet is left at its front;
  // returns the length of that. With `last` nothing follows, and the rest is a line.
  virtual size_t HandleText(std::vector<char>& text, size_t size, bool last) = 0;
  // Between two texts: does what has to be done now and then.
  virtual void ReachSafePoint() = 0;
  // After the last line.
  virtual LineCounts FinishLogProcessing() = 0;
};

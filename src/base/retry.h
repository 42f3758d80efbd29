#pragma once

#include "base/sstring.h"

// Some failures of the file system pass by themselves: a busy file, no free descriptor. Waits 1, 2, 3 ...
// milliseconds between attempts, for ten seconds in all; every other failure is final at once.
class RetrySchedule {
 public:
  // After an attempt at something ("delete of <path>") that failed with this error number: waits and returns true
  // when another attempt makes sense.
  bool WaitAfter(int error, const sstring& what);
  // "[retry=1; gave up after 0 tries, total time waited: 0ms]", for the error that is raised in the end.
  sstring Summary(bool retry) const;

 private:
  int tries = 0;  // waits made
  int waitedMilliseconds = 0;
};

#include "base/retry.h"

#include <cerrno>

#include "base/debug_output.h"
#include "base/system_facts.h"

static bool PassesByItself(int error) {
  switch (error) {
    case EAGAIN:
    case EBUSY:
    case EINTR:
    case EMFILE:
    case ENFILE:
    case ENOMEM:
    case ENOTEMPTY:  // somebody still writes into the directory that is being removed
    case ESTALE:
    case ETXTBSY:
      return true;
    default:
      return false;
  }
}

bool RetrySchedule::WaitAfter(int error, const sstring& what) {
  constexpr int longestWait = 10'000;
  if (!PassesByItself(error) || waitedMilliseconds >= longestWait) return false;
  DebugLine(Debug::Files, "Retrying ", what, " (waited ", waitedMilliseconds, " so far)");
  waitedMilliseconds += ++tries;
  SleepMilliseconds(tries);
  return true;
}

sstring RetrySchedule::Summary(bool retry) const {
  return "[retry=" + std::to_string(retry) + "; gave up after " + std::to_string(tries) +
         " tries, total time waited: " + std::to_string(waitedMilliseconds) + "ms]";
}

#include "base/standard_output.h"

#include <cerrno>
#include <cstdio>

#include "base/errors.h"
#include "base/system_facts.h"

void FlushStandardOutput(RunContext& ctx) {
  if (fflush(stdout) == 0 && !ferror(stdout)) return;
  const int reason = errno;
  clearerr(stdout);  // reported once
  if (reason == EPIPE) throw EndOfRun();
  throw PlainError("Can't write to the standard output: " + SystemErrorText(reason));
}

#pragma once

#include <string>

#include "base/errors.h"
#include "config/messages.h"

// What the work ends with: the error that `describe` gets, "end of run" or "no error".
std::string EndOf(auto work, auto describe) {
  try {
    work();
  } catch (const Error& error) {
    return describe(error);
  } catch (const EndOfRun&) {
    return "end of run";
  }
  return "no error";
}

// The key of the error's message with its parameters, or its plain text.
std::string ErrorOf(auto work) {
  return EndOf(work, [](const Error& error) { return error.what(); });
}
// What the user reads.
std::string ErrorOf(RunContext& ctx, auto work) {
  return EndOf(work, [&ctx](const Error& error) { return GetErrorText(ctx, error); });
}

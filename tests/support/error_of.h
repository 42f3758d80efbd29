#pragma once

#include <string>

#include "base/errors.h"
#include "config/messages.h"

// The message of the error that the work raises, or "no error".
std::string ErrorOf(auto work) {
  try {
    work();
  } catch (const Error& error) {
    return GetErrorText(ctx, error);
  } catch (const EndOfRun&) {
    return "end of run";
  }
  return "no error";
}

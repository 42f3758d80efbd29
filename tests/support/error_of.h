#pragma once

#include <string>

#include "foundation/sstring.h"

// The message of the error that the work raises, or "no error".
std::string ErrorOf(auto work) {
  try {
    work();
  } catch (const sstring& message) {
    return message.c_str();
  }
  return "no error";
}

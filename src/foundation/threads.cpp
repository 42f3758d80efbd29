/*
 * One switch of the process gates thread starts: EnableThreads must come before StartThread, or
 * the body is dropped without an error.
 */
#include "foundation/threads.h"

#include <system_error>

#include "foundation/errors.h"
#include "foundation/installation.h"

void EnableThreads() {
  processSwitches.singleThreaded = false;
}

std::thread StartThread(RunContext& ctx, std::function<void()> body) {
  if (processSwitches.singleThreaded) return {};
  try {
    return std::thread(std::move(body));
  } catch (const std::system_error&) {
    RaiseMessage(ctx, "$lang_messages.ERROR_CREATE_THREAD");
  }
}

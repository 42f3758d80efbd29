#include "config/run_context.h"

#include <iostream>

#include "base/thread_stream_buffer.h"
#include "config/installation.h"

RunContext::RunContext(ProcessState& state)
    : processState(state),
      debugStream(processSwitches.debug ? std::make_unique<ConsoleStream>(std::cout)
                                        : std::make_unique<std::ostream>(nullptr)) {}

RunContext::~RunContext() {
  // A state stays reachable while it is destroyed: what it holds may need it for its own end.
  for (auto state = folderStates.rbegin(); state != folderStates.rend(); ++state) {
    delete state->get();
    (void)state->release();
  }
}

#include "base/run_context.h"

#include <iostream>

#include "base/thread_stream_buffer.h"

namespace {

// A stream that owns its buffer.
class ConsoleStream : public std::ostream {
 public:
  ConsoleStream(std::ostream& target, bool debugOnly) : std::ostream(nullptr), buffer(target, debugOnly) {
    rdbuf(&buffer);
  }

 private:
  ThreadStreamBuffer buffer;
};

}  // namespace

RunContext::RunContext(ProcessState& state)
    : processState(state),
      outputStream(std::make_unique<ConsoleStream>(std::cout, false)),
      debugStream(std::make_unique<ConsoleStream>(std::cout, true)),
      diagnosticStream(std::make_unique<ConsoleStream>(std::cerr, false)) {}

RunContext::~RunContext() {
  // A state stays reachable while it is destroyed: what it holds may need it for its own end.
  for (auto state = folderStates.rbegin(); state != folderStates.rend(); ++state) {
    delete state->get();
    (void)state->release();
  }
}

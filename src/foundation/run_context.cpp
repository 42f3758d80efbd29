#include "foundation/run_context.h"

#include <atomic>
#include <iostream>

#include "foundation/thread_stream_buffer.h"

namespace {

// A stream that owns its buffer.
class ConsoleStream : public std::ostream {
 public:
  explicit ConsoleStream(bool debugOnly) : std::ostream(nullptr), buffer(std::cout, debugOnly) { rdbuf(&buffer); }

 private:
  ThreadStreamBuffer buffer;
};

std::atomic<uint32_t> contextCount{0};

}  // namespace

RunContext::RunContext(ProcessState& state)
    : processState(state),
      contextNumber(contextCount++),
      outputStream(std::make_unique<ConsoleStream>(false)),
      debugStream(std::make_unique<ConsoleStream>(true)) {}

RunContext::~RunContext() {
  // A state stays reachable while it is destroyed: what it holds may need it for its own end.
  for (auto state = folderStates.rbegin(); state != folderStates.rend(); ++state) {
    delete state->get();
    (void)state->release();
  }
}

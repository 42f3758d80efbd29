#pragma once

#include "config/config_node.h"
#include "config/process_state.h"

// A context with a root tree of its own, for tests that need nodes.
class TestContext {
 public:
  TestContext() : ctx(state) { state.SetUpRoot(ctx); }

  ProcessState state;
  RunContext ctx;
};

#pragma once

#include "config/process_state.h"
#include "config/run_context.h"

// A context with a tree of its own, over the installation that main makes.
struct BenchContext {
  BenchContext() { state.SetUpRoot(ctx); }
  ProcessState state;
  RunContext ctx{state};
};

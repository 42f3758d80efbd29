#pragma once

#include "foundation/run_context.h"

// A context without a node tree: nothing in foundation/ looks into its process state.
struct TestContext : RunContext {
  TestContext() : RunContext(reinterpret_cast<ProcessState&>(noTree)) {}

 private:
  inline static char noTree[64];
};

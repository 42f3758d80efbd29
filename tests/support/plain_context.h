#pragma once

#include "config/run_context.h"

// A context without a node tree, for what never looks into the process state.
struct PlainContext : RunContext {
  PlainContext() : RunContext(reinterpret_cast<ProcessState&>(noTree)) {}

 private:
  inline static char noTree[1024];
};

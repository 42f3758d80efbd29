#pragma once

#include <filesystem>

#include "paths.h"
#include "support/test_context.h"

// A context on a copy of the LogAnalysisInfo that ships.
class InstalledContext {
 public:
  InstalledContext() : ctx(state) {
    std::filesystem::copy(KORVANE_SOURCE "/LogAnalysisInfo", installation.Path(),
                          std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing);
    state.SetUpRoot(ctx);
  }

  ScratchInstallation installation;
  ProcessState state;
  RunContext ctx;
};

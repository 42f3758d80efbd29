#pragma once

#include <gtest/gtest.h>

#include <iostream>

#include "config/config_node.h"
#include "config/installation.h"
#include "config/process_state.h"
#include "support/scratch_directory.h"

// A LogAnalysisInfo directory with the least that the program needs, deleted at the end.
class ScratchInstallation : public ScratchDirectory {
 public:
  ScratchInstallation() : ScratchDirectory(GetFastPlace()) {
    for (const char* folder : {"profiles", "templates", "language/english", "docs/english"})
      std::filesystem::create_directories(Path() + folder);
    for (const char* group : {"command_line", "internal", "option_info", "preferences"})
      Write(std::string(group) + ".cfg", std::string(group) + " = { }\n");
    Write("templates/progress.cfv", "");
    SetLogAnalysisInfoDirectory(Path());
  }
  ~ScratchInstallation() { SetLogAnalysisInfoDirectory(""); }
};

// A context with a root tree of its own, for tests that need nodes.
class TestContext {
 public:
  TestContext() : ctx(state) { state.SetUpRoot(ctx); }

  ScratchInstallation installation;
  ProcessState state;
  RunContext ctx;
};

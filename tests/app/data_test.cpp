#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "config/cfg_reader.h"
#include "support/test_context.h"

// The top node of each file that ships must have the name of the file.
TEST(Data, EveryConfigurationFileReads) {
  TestContext test;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(KORVANE_SOURCE "/LogAnalysisInfo")) {
    if (entry.path().extension() != ".cfg") continue;
    std::ostringstream text;
    text << std::ifstream(entry.path()).rdbuf();
    ScopedNode node(test.ctx, NewNode(test.ctx, nullptr, entry.path().stem().c_str()));
    try {
      ParseConfigText(test.ctx, node.get(), text.str(), entry.path().string());
    } catch (const sstring& error) {
      ADD_FAILURE() << error;
    }
  }
}

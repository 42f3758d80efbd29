#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>
#include <string>

#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/process_state.h"
#include "paths.h"

inline std::string ReadTestFile(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  EXPECT_FALSE(text.str().empty()) << path;
  return text.str();
}

// Puts a file of the LogAnalysisInfo that ships, such as "default/spiders", below the parent, by default the root.
inline ConfigNode* AddShippedData(RunContext& ctx, const std::string& file, ConfigNode* parent = nullptr) {
  std::string name = file.substr(file.rfind('/') + 1);
  ConfigNode* node = AddSubnode(parent ? parent : ctx.processState.root, name.c_str());
  ParseConfigText(node, ReadTestFile(KORVANE_SOURCE "/LogAnalysisInfo/" + file + ".cfg"), file);
  return node;
}

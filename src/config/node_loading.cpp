// Groups of nodes that lie in files below LogAnalysisInfo, read when they are first used.

#include "config/config_node.h"

void ConfigNode::Load(RunContext&) {
  loaded = true;
}

ConfigNode* ConfigNode::LoadSubnode(RunContext&, std::string_view) {
  return nullptr;
}

void ConfigNode::Unload(RunContext& ctx) {
  DeleteAllSubnodes(ctx);
  loaded = false;
}

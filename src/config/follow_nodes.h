#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "config/config_node.h"

// Puts the definitions in the order of the nodes. A node keeps its definition object, and those of nodes that are gone
// stay readable for whoever still holds them.
template <class Def>
void FollowNodes(ConfigNode* parent, std::vector<std::unique_ptr<Def>>& defs,
                 std::vector<std::unique_ptr<Def>>& retired) {
  std::unordered_map<ConfigNode*, std::unique_ptr<Def>> known;
  for (auto& def : defs) known[def->GetNode()] = std::move(def);
  defs.clear();
  for (ConfigNode* node : parent->Subnodes()) {
    auto& def = known[node];
    defs.push_back(def ? std::move(def) : std::make_unique<Def>(node));
  }
  for (auto& [node, def] : known) {
    if (def) retired.push_back(std::move(def));
  }
}

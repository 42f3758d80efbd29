#include "config/config_node.h"

#include <algorithm>

#include "base/errors.h"
#include "config/config_state.h"
#include "config/hooks.h"
#include "config/node_saving.h"
#include "config/process_state.h"

void FieldSetDef::Refresh() {
  Load(node->GetContext());
  stamp = NodeBlock::Of(node).pool.NextStamp();
}

const std::vector<ConfigNode*>& ConfigNode::Subnodes(RunContext& ctx) {
  static const std::vector<ConfigNode*> none;
  EnsureLoaded(ctx);
  return subnodes ? subnodes->nodes : none;
}

ConfigNode* ConfigNode::FirstSubnode(RunContext& ctx) {
  EnsureLoaded(ctx);
  if (subnodes) subnodes->cursor = 0;
  return NextSubnode();
}

ConfigNode* ConfigNode::NextSubnode() {
  if (!subnodes || subnodes->cursor >= subnodes->nodes.size()) return nullptr;
  return subnodes->nodes[subnodes->cursor++];
}

unsigned ConfigNode::GetSubnodeCount(RunContext& ctx) {
  return static_cast<unsigned>(Subnodes(ctx).size());
}

ConfigNode* ConfigNode::GetSubnodeByNumber(RunContext& ctx, unsigned n) {
  const auto& nodes = Subnodes(ctx);
  if (n < nodes.size()) return nodes[n];
  throw PlainError("Internal: Attempt to get node number " + std::to_string(n) + " from node " + GetFullName(ctx) +
                   ", which has only " + std::to_string(nodes.size()) + " subnodes");
}

void ConfigNode::InsertSubnode(RunContext& ctx, ConfigNode* node, ConfigNode* before, ConfigNode* after,
                               bool markModified) {
  EnsureLoaded(ctx);
  if (!subnodes) subnodes = Pool().NewList();
  auto& nodes = subnodes->nodes;
  auto place = nodes.end();
  if (before || after)
    place = std::find_if(nodes.begin(), nodes.end(),
                         [before, after](const ConfigNode* other) { return other == before || other == after; });
  if (place == nodes.end()) {
    subnodes->Add(node);
  } else {
    subnodes->Insert(place - nodes.begin() + (*place == before ? 0 : 1), node);
  }
  node->parent = this;
  if (markModified) MarkModified(ctx);
}

void ConfigNode::ReplaceSubnode(RunContext& ctx, ConfigNode* old, ConfigNode* replacement) {
  EnsureLoaded(ctx);
  if (!subnodes) return;
  auto place = std::find(subnodes->nodes.begin(), subnodes->nodes.end(), old);
  if (place == subnodes->nodes.end()) return;
  *place = replacement;
  old->parent = nullptr;
  replacement->parent = this;
  subnodes->DropIndex();
}

bool ConfigNode::RemoveFromList(ConfigNode* node) {
  if (!subnodes) return false;
  auto place = std::find(subnodes->nodes.begin(), subnodes->nodes.end(), node);
  if (place == subnodes->nodes.end()) return false;
  subnodes->Remove(place - subnodes->nodes.begin());
  return true;
}

void ConfigNode::DetachSubnode(RunContext& ctx, ConfigNode* node) {
  EnsureLoaded(ctx);
  if (RemoveFromList(node)) node->parent = nullptr;
}

void ConfigNode::ReorderSubnodes(RunContext& ctx, std::vector<ConfigNode*> order) {
  EnsureLoaded(ctx);
  if (!subnodes) return;
  subnodes->nodes = std::move(order);
  subnodes->DropIndex();  // of several nodes with one name it knows the first
}

void ConfigNode::DeleteAllSubnodes(RunContext& ctx) {
  EnsureLoaded(ctx);  // or its file would bring them back
  if (subnodes) Pool().DeleteList(std::exchange(subnodes, nullptr));
}

void ConfigNode::DeleteSubnode(RunContext& ctx, ConfigNode* node) {
  EnsureLoaded(ctx);
  const bool isProfile = this == Tree().profiles;
  if (isProfile && hooks.deleteProfile) hooks.deleteProfile(GetContext(), node);
  if (!RemoveFromList(node)) return;
  OwnedNode removed(ctx, node);
  if (isProfile) DeleteProfileFile(GetContext(), node);
}

void ConfigNode::DeleteNodeByPath(RunContext& ctx, const char* path) {
  ConfigNode* node = GetSubnodeByPath(ctx, path, IfMissing::Raise);
  node->parent->DeleteSubnode(ctx, node);
}

const char* ConfigNode::GetName() const {
  return name->text();
}

void ConfigNode::SetName(RunContext&, std::string_view newName) {
  if (newName.empty()) throw PlainError("Internal Error: Empty node name");
  if (parent && parent->subnodes) parent->subnodes->DropIndex();
  NameTable& names = Pool().names;
  names.Release(std::exchange(name, names.Acquire(newName)));
}

void ConfigNode::MarkModified(RunContext& ctx, bool up, bool down) {
  NodePool& pool = Pool();
  modified = true;
  modificationStamp = pool.NextStamp();
  if (up) {
    for (ConfigNode* node = parent; node; node = node->parent) {
      node->modified = true;
      node->modificationStamp = pool.NextStamp();
    }
  }
  if (down && subnodes) {
    for (ConfigNode* node : subnodes->nodes) node->MarkModified(ctx, false, true);
  }
}

void ConfigNode::ClearModified(bool down) {
  modified = false;
  if (down && subnodes) {
    for (ConfigNode* node : subnodes->nodes) node->ClearModified(true);
  }
}

static ConfigNode* NewNodeIn(NodePool& nodes, ConfigNode* parent, std::string_view name) {
  if (name.empty()) throw PlainError("Internal Error: Empty node name");
  return nodes.Allocate(parent, nodes.names.Acquire(name));
}

ConfigNode* ConfigNode::Clone(RunContext& ctx) {
  ConfigNode* copy = NewNodeIn(Pool(), nullptr, *name);
  copy->CopyTypeAndValueFrom(ctx, this);
  for (ConfigNode* node : Subnodes(ctx)) copy->InsertSubnode(ctx, node->Clone(ctx), nullptr, nullptr, false);
  return copy;
}

ConfigNode* NewNode(RunContext& ctx, ConfigNode* parent, std::string_view name) {
  return NewNodeIn(Nodes(ctx), parent, name);
}

ConfigNode* AddSubnode(RunContext& ctx, ConfigNode* parent, std::string_view name, std::string_view value) {
  ConfigNode* node = NewNodeIn(NodeBlock::Of(parent).pool, parent, name);
  if (!value.empty()) node->SetStringValue(ctx, value);
  parent->InsertSubnode(ctx, node, nullptr, nullptr, false);
  return node;
}

void DeleteNode(RunContext&, ConfigNode* node) {
  NodeBlock::Of(node).pool.Delete(node);
}

#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "config/config_node.h"
#include "config/pointer_table.h"

// Memory of the nodes of one context. Used by ConfigNode only.

// The name of one or many nodes. All nodes of a context that have the same name share one record,
// so names are equal when their addresses are.
struct NodeName {
  uint32_t hash;
  uint32_t length;
  uint64_t users;

  const char* text() const { return reinterpret_cast<const char*>(this + 1); }
  operator std::string_view() const { return {text(), length}; }
};

class NameTable {
 public:
  NameTable() = default;
  ~NameTable();
  NameTable(const NameTable&) = delete;
  NameTable& operator=(const NameTable&) = delete;

  // The record of a name that some node has, or null: then no node has it.
  NodeName* Find(std::string_view text) const;
  NodeName* Acquire(std::string_view text);
  void Release(NodeName* name) {
    if (--name->users == 0) Drop(name);
  }

 private:
  static uint32_t HashOf(const NodeName* name) { return name->hash; }
  void Drop(NodeName* name);

  PointerTable<NodeName, HashOf> names;
};

// The subnodes of a node, with an index by name once there are many of them.
struct SubnodeList {
  std::vector<ConfigNode*> nodes;
  unsigned cursor = 0;  // the next one for ConfigNode::NextSubnode

  ConfigNode* Find(const NodeName* name);
  void Add(ConfigNode* node);
  void Insert(size_t position, ConfigNode* node);
  void Remove(size_t position);
  void DropIndex() { index.Clear(); }

 private:
  static uint32_t HashOf(const ConfigNode* node);
  void AddToIndex(ConfigNode* node);

  PointerTable<ConfigNode, HashOf> index;  // the first node of each name; empty when not built
  bool hasNamesakes = false;               // the index leaves out nodes because others have their names
};

// Records are handed out from large blocks and reused, the last one released first.
class NodePool {
 public:
  explicit NodePool(RunContext& ctx);
  ~NodePool();
  NodePool(const NodePool&) = delete;
  NodePool& operator=(const NodePool&) = delete;

  // A node of type String with an empty text. The name is taken over from the caller.
  ConfigNode* Allocate(ConfigNode* parent, NodeName* name);
  ConfigNode* AllocateUntitled() {
    ++untitled->users;
    return Allocate(nullptr, untitled);
  }
  void Delete(ConfigNode* node);
  // Deletes what is prepared from the nodes, while they can still be used: it may own nodes itself.
  void DeleteDefinitions();
  // For what has changed just now: larger than all before.
  uint64_t NextStamp() { return nextStamp++; }
  SubnodeList* NewList();
  // Deletes the nodes that the list owns, and the list.
  void DeleteList(SubnodeList* list);

  NameTable names;

 private:
  ConfigNode* TakeRecord();

  RunContext& context;
  uint64_t nextStamp = 1;
  std::vector<NodeBlock*> blocks;  // only the last one has unused records
  std::vector<ConfigNode*> free;
  std::vector<std::unique_ptr<SubnodeList>> freeLists;
  NodeName* untitled;
};

/*
 * Hands out records for configuration nodes from large blocks, and keeps the names they share and
 * the lists of their subnodes. A deleted node gives back its subnodes, value and name, then its
 * record goes on a stack that is used up before a block is touched again. Records on that stack
 * are poisoned, so each must be allowed again before its private bytes are read. Lists find nodes
 * by the address of the shared name and use the hash stored with it for their index.
 */
#include "config/node_pool.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

namespace {

// An emptied list with more room than this is deleted instead of kept, so one huge node does not
// hold on to its memory.
constexpr size_t listCapacityToKeep = 64;
// Up to this many nodes are compared one by one; an index is built only for longer lists.
constexpr size_t nodesWithoutIndex = 16;

// The links and the value of a record, which nobody may read after its release: the address sanitizer sees to it.
// The name before them is null then, and WeakNode reads what follows.
constexpr size_t privateStart = 8;
constexpr size_t privateBytes = 40;

void Forbid(const ConfigNode* record) {
  ASAN_POISON_MEMORY_REGION(reinterpret_cast<const char*>(record) + privateStart, privateBytes);
  (void)record;
}
void Allow(const ConfigNode* record) {
  ASAN_UNPOISON_MEMORY_REGION(reinterpret_cast<const char*>(record) + privateStart, privateBytes);
  (void)record;
}

// The head takes the place of the first record. That of the last one stays free, for what the allocator notes between
// two blocks: so they lie side by side.
constexpr size_t bytesInBlock = NodeBlock::size - sizeof(ConfigNode);
// Records start at multiples of their size, so the used bytes reach bytesInBlock exactly.
// TakeRecord relies on that when it tests for equality.
static_assert(sizeof(NodeBlock) <= sizeof(ConfigNode) && NodeBlock::size % sizeof(ConfigNode) == 0);

ConfigNode* RecordAt(NodeBlock* block, size_t bytes) {
  return reinterpret_cast<ConfigNode*>(reinterpret_cast<char*>(block) + bytes);
}

// Eight bytes at a time: names are short, and a look-up by path hashes every part of it.
uint32_t Hash(std::string_view text) {
  // Starting from the length keeps texts apart that differ only by leading zero bytes in the last
  // piece, which give the same word below.
  uint64_t hash = text.size() * 0x9e3779b97f4a7c15;
  const char* at = text.data();
  size_t left = text.size();
  for (; left >= 8; at += 8, left -= 8) {
    // Copied because the text may start at an address that is not aligned for eight bytes.
    uint64_t word;
    memcpy(&word, at, 8);
    hash = (hash ^ word) * 0xff51afd7ed558ccd;
    hash ^= hash >> 32;
  }
  uint64_t word = 0;
  for (size_t i = 0; i < left; ++i) word = word << 8 | static_cast<unsigned char>(at[i]);
  hash = (hash ^ word) * 0xff51afd7ed558ccd;
  return static_cast<uint32_t>(hash ^ hash >> 32);
}

}  // namespace

NameTable::~NameTable() {
  names.ForEach([](NodeName* name) { free(name); });
}

NodeName* NameTable::Find(std::string_view text) const {
  return names.Find(Hash(text), [text](const NodeName* name) { return *name == text; });
}

// Each call counts as one user and needs one Release. A new record starts with 0 users, as the
// increment below serves both cases.
NodeName* NameTable::Acquire(std::string_view text) {
  uint32_t hash = Hash(text);
  NodeName* name = names.Find(hash, [text](const NodeName* name) { return *name == text; });
  if (!name) {
    // Record and text share one piece of memory, the text right behind the record where text()
    // expects it. "ab" needs three bytes beyond the record, one of them for the terminator.
    void* memory = malloc(sizeof(NodeName) + text.size() + 1);
    if (!memory) throw std::bad_alloc();
    name = new (memory) NodeName{hash, static_cast<uint32_t>(text.size()), 0};
    char* copy = reinterpret_cast<char*>(name + 1);
    memcpy(copy, text.data(), text.size());
    copy[text.size()] = '\0';
    names.Insert(name);
  }
  ++name->users;
  return name;
}

void NameTable::Drop(NodeName* name) {
  names.Remove(name);
  free(name);
}

uint32_t SubnodeList::HashOf(const ConfigNode* node) {
  return node->name->hash;
}

// Gives the first node of that name in list order, with or without the index. The index is built
// by the first search that needs it.
ConfigNode* SubnodeList::Find(const NodeName* name) {
  auto hasName = [name](const ConfigNode* node) { return node->name == name; };
  if (nodes.size() <= nodesWithoutIndex) {
    auto hit = std::find_if(nodes.begin(), nodes.end(), hasName);
    return hit == nodes.end() ? nullptr : *hit;
  }
  if (index.empty()) {
    hasNamesakes = false;
    index.Reserve(nodes.size());
    for (ConfigNode* node : nodes) AddToIndex(node);
  }
  return index.Find(name->hash, hasName);
}

void SubnodeList::AddToIndex(ConfigNode* node) {
  if (index.Find(node->name->hash, [node](const ConfigNode* other) { return other->name == node->name; })) {
    hasNamesakes = true;
  } else {
    index.Insert(node);
  }
}

void SubnodeList::Add(ConfigNode* node) {
  nodes.push_back(node);
  if (!index.empty()) AddToIndex(node);
}

void SubnodeList::Insert(size_t position, ConfigNode* node) {
  nodes.insert(nodes.begin() + position, node);
  // The new node may stand before an indexed namesake, which would then no longer be the first.
  // The next search builds the index anew.
  DropIndex();
}

void SubnodeList::Remove(size_t position) {
  ConfigNode* node = nodes[position];
  nodes.erase(nodes.begin() + position);
  // Keeps the cursor on the same node: with the cursor at 5, removing position 2 makes it 4.
  if (position < cursor) --cursor;
  // A node that is not in the index has an earlier namesake there, which stays the right answer.
  if (index.empty() || index.Find(node->name->hash, [node](const ConfigNode* other) { return other == node; }) != node)
    return;
  index.Remove(node);
  if (!hasNamesakes) return;
  // The removed node was the first of its name, so its successor can only be at this position or
  // later.
  auto next = std::find_if(nodes.begin() + position, nodes.end(),
                           [node](const ConfigNode* other) { return other->name == node->name; });
  if (next != nodes.end()) index.Insert(*next);
}

// The pool itself stays a user of this name, so its count cannot reach 0 while nodes come and go.
NodePool::NodePool(RunContext& ctx) : context(ctx), untitled(names.Acquire("untitled")) {}

NodePool::~NodePool() {
  // The destructor below runs on free records too, and would touch their poisoned bytes.
  for (const ConfigNode* record : free) Allow(record);
  for (NodeBlock* block : blocks) {
    for (size_t at = sizeof(ConfigNode); at != block->used; at += sizeof(ConfigNode)) {
      ConfigNode* node = RecordAt(block, at);
      // A null name marks a free record, whose value and list are already gone. Subnodes need no
      // recursion, since the walk over the blocks meets them all.
      if (node->name) {
        node->ReleaseValue();
        delete node->subnodes;
      }
      node->~ConfigNode();
    }
    ::free(block);
  }
}

void NodePool::DeleteDefinitions() {
  // Sizes are read afresh in each round, because a definition may own nodes and change the pool as
  // it goes.
  for (size_t i = 0; i < blocks.size(); ++i) {
    for (size_t at = sizeof(ConfigNode); at < blocks[i]->used; at += sizeof(ConfigNode)) {
      ConfigNode* node = RecordAt(blocks[i], at);
      if (node->name) node->definition.reset();
    }
  }
}

ConfigNode* NodePool::TakeRecord() {
  // A reused record is not constructed again, so its life count carries on and old references can
  // tell that their node is gone.
  if (!free.empty()) {
    ConfigNode* record = free.back();
    free.pop_back();
    Allow(record);
    return record;
  }
  if (blocks.empty() || blocks.back()->used == bytesInBlock) {
    void* memory = nullptr;
    if (posix_memalign(&memory, NodeBlock::size, bytesInBlock) != 0) throw std::bad_alloc();
    blocks.push_back(new (memory) NodeBlock{context, *this, sizeof(ConfigNode)});
  }
  NodeBlock* block = blocks.back();
  return new (RecordAt(block, std::exchange(block->used, block->used + sizeof(ConfigNode)))) ConfigNode;
}

ConfigNode* NodePool::Allocate(ConfigNode* parent, NodeName* name) {
  ConfigNode* node = TakeRecord();
  node->name = name;
  node->parent = parent;
  node->value.text = ConfigNode::noText;
  node->modificationStamp = NextStamp();
  node->borrowed = false;
  node->type = NodeType::String;
  node->file = NodeFile::None;
  node->loaded = true;
  node->modified = false;
  return node;
}

// The parent's list is not touched; taking the node out of it is up to the caller.
void NodePool::Delete(ConfigNode* node) {
  if (node->subnodes) DeleteList(std::exchange(node->subnodes, nullptr));
  node->definition.reset();
  node->ReleaseValue();
  names.Release(std::exchange(node->name, nullptr));
  // A reference that noted life 3 finds 4 from now on and counts as empty, even once the record
  // holds another node.
  if (node->watched) {
    node->watched = false;
    ++node->life;
  }
  free.push_back(node);
  Forbid(node);
}

SubnodeList* NodePool::NewList() {
  if (freeLists.empty()) return new SubnodeList;
  SubnodeList* list = freeLists.back().release();
  freeLists.pop_back();
  return list;
}

void NodePool::DeleteList(SubnodeList* list) {
  // Backwards, so that the records are handed out again in the order of their addresses.
  for (size_t i = list->nodes.size(); i-- > 0;) {
    // Borrowed nodes are only listed here and belong elsewhere, so they outlive the list.
    if (!list->nodes[i]->borrowed) Delete(list->nodes[i]);
  }
  if (list->nodes.capacity() > listCapacityToKeep) {
    delete list;
    return;
  }
  list->nodes.clear();
  list->cursor = 0;
  list->DropIndex();
  freeLists.emplace_back(list);
}

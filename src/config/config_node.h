#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "config/node_type.h"
#include "config/run_context.h"

class ConfigNode;
class NodePool;
class Table;
struct NodeName;
struct SubnodeList;

// More groups than any configuration needs one inside the other, and far from what the stack can hold when the nodes
// are written or deleted.
inline constexpr size_t maximumNodeDepth = 1000;

// What a look-up does with a path that leads nowhere.
enum class IfMissing { ReturnNull, Raise, Create };

// Where the contents of a node group come from, below LogAnalysisInfo.
enum class NodeFile : uint8_t { None, Directory, ValueFile, NodeFile };

// Bytes held by a node of type Data.
struct DataBuffer {
  std::string bytes;
};

// Something prepared from a node (a parse tree, field definitions, a group of options). Whoever
// holds it calls RefreshIfStale before use.
class FieldSetDef {
 public:
  explicit FieldSetDef(ConfigNode* node) : node(node) {}
  virtual ~FieldSetDef() = default;
  virtual void Load() = 0;
  // Calls Load when the node, or one below it, was marked modified since the last time.
  void RefreshIfStale();

  uint64_t stamp = 0;
  ConfigNode* node;

 private:
  void Refresh();
};

// The head of a block of nodes. Blocks are aligned to their size: so a node finds out whose it is.
struct NodeBlock {
  static constexpr size_t size = 32 * 1024;
  static NodeBlock& Of(const ConfigNode* node) {
    return *reinterpret_cast<NodeBlock*>(reinterpret_cast<uintptr_t>(node) & ~(size - 1));
  }

  RunContext& context;
  NodePool& pool;
  size_t used;  // bytes, this head included
};

// The one data structure of the program: a named, typed value with ordered subnodes. Configuration,
// profiles, parse trees and request parameters are all trees of these. A node belongs to the
// context that made it, which it knows, and is used by its thread only.
//
// A node is two cache lines: making, reading and deleting a number touches the first one alone.
class alignas(64) ConfigNode {
 public:
  ConfigNode(const ConfigNode&) = delete;
  ConfigNode& operator=(const ConfigNode&) = delete;

  // --- Subnodes. A group that lies in a file is read on first access.
  ConfigNode* FirstSubnode();
  ConfigNode* NextSubnode();  // one cursor for each node: nested loops over one node use Subnodes()
  unsigned GetSubnodeCount();
  ConfigNode* GetSubnodeByNumber(unsigned n);  // raises when there are not so many
  // The subnodes for a range-based for; the list must not change meanwhile.
  const std::vector<ConfigNode*>& Subnodes();

  // Puts the node in front of `before` or behind `after`; at the end when neither is given or found.
  // It must not be in another node's list.
  void InsertSubnode(ConfigNode* node, ConfigNode* before = nullptr, ConfigNode* after = nullptr,
                     bool markModified = true);
  void ReplaceSubnode(ConfigNode* old, ConfigNode* replacement);  // the old one stays alive
  void DetachSubnode(ConfigNode* node);                           // the node itself stays alive
  // `order` holds all the subnodes, each once.
  void ReorderSubnodes(std::vector<ConfigNode*> order);
  void DeleteAllSubnodes();
  void DeleteSubnode(ConfigNode* node);
  void DeleteNodeByPath(const char* path);

  // --- Paths. "a.b.c" from this node; ".x" from its parent; "*.x" anywhere below; "lang_..." in the current language.
  ConfigNode* GetSubnodeByPath(std::string_view path, IfMissing ifMissing = IfMissing::ReturnNull,
                               bool searchDescendants = false);
  // The direct subnode of exactly this name, or null; the first one when several have it.
  // For names that came from outside: nothing in them is a path, and no file is looked for.
  ConfigNode* FindSubnode(std::string_view name);
  bool HasSubnode(std::string_view path) { return GetSubnodeByPath(path) != nullptr; }
  std::string GetFullName();   // "a.b.c"; "" for the root
  sstring GetValueFilePath();  // LogAnalysisInfo/a/b.cfv for a.b
  sstring GetFilePath();       // the same with ".cfg"
  bool IsInRootTree();
  void Load();
  void Unload();  // the next access reads the file again
  bool IsFromFile() const { return file == NodeFile::NodeFile; }
  // Writes the node and all below it into its own file: a.b goes to LogAnalysisInfo/a/b.cfg.
  void SaveToFile();

  // --- Name and value. Text pointers live until the value changes; the text of a number, until the next one is
  // read from the node.
  const char* GetName() const;
  void SetName(std::string_view newName);
  NodeType GetType() const { return type; }
  // The type alone; the value becomes empty, 0 or null.
  void SetType(NodeType newType);
  const char* GetStringValue() { return GetValueAsString(); }
  const char* GetValueAsString();
  // The same with its length, which costs no search for the end.
  std::string_view GetText();
  // A number can do nothing, and so it may become a part of a template.
  TextKind GetTextKind() {
    EnsureLoaded();
    return isTemplate || IsNumber(type) ? TextKind::Template : TextKind::Data;
  }
  bool GetBoolValue();
  int32_t GetIntValue();
  uint64_t GetUint64Value();
  int64_t GetInt64Value();  // of a text: a size with an optional unit
  double GetFloatValue();
  ConfigNode* GetNodeValue();  // null once the node referred to was deleted
  ::Table* GetTableValue();
  std::shared_ptr<DataBuffer> GetDataValue();

  // These keep the node's type and convert the value to it.
  void SetValueFromString(std::string_view text, TextKind kind = TextKind::Data);
  void SetBoolValue(bool value);
  void SetIntValue(int64_t value);
  void SetUint64Value(uint64_t value);
  void SetFloatValue(double value);
  void SetTableValue(::Table* table);
  void SetDataValue(std::shared_ptr<DataBuffer> data);
  void SetNodeValue(ConfigNode* target);
  // These change the type as well.
  void SetStringValue(std::string_view text, TextKind kind = TextKind::Data);
  // Grows in place. A template stays one only when the new part is one, too.
  void AppendToStringValue(std::string_view text, TextKind kind = TextKind::Data);
  void SetNodeReference(ConfigNode* target);
  void CopyValueFrom(ConfigNode* source);         // converts into this node's type
  void CopyTypeAndValueFrom(ConfigNode* source);  // takes over the type, too

  // --- Changes and copies
  void MarkModified(bool up = true, bool down = false);
  void ClearModified(bool down = false);
  bool IsModified() const { return modified; }
  uint64_t GetModificationStamp() const { return modificationStamp; }
  ConfigNode* Clone();  // detached

  ConfigNode* GetParent() const { return parent; }
  // The context that made it.
  RunContext& GetContext() const { return NodeBlock::Of(this).context; }

 private:
  friend class CfgReader;
  friend class NodePool;
  friend struct SubnodeList;
  friend class WeakNode;

  static constexpr char noText[] = "";

  ConfigNode() = default;
  ~ConfigNode() = default;
  NodePool& Pool() const { return NodeBlock::Of(this).pool; }
  ProcessState& Tree() const { return GetContext().processState; }
  void EnsureLoaded() {
    if (!loaded) Load();
  }
  ConfigNode* LookUp(std::string_view path, IfMissing ifMissing);
  ConfigNode* LookUpInDescendants(std::string_view path);
  ConfigNode* LookUpText(std::string_view path, IfMissing ifMissing);
  ConfigNode* GetDirectSubnode(std::string_view subnodeName, IfMissing ifMissing);
  ConfigNode* LoadSubnode(std::string_view subnodeName);
  ConfigNode* RestoreFromDefault(std::string_view subnodeName);
  sstring GetPathWithoutEnding() const;
  void ListFiles(const sstring& path);
  ConfigNode* AddFile(std::string_view subnodeName, NodeFile kind);
  [[noreturn]] void RaiseMissing(std::string_view subnodeName);
  bool RemoveFromList(ConfigNode* node);
  void ReleaseValue();
  void StoreText(std::string_view text);
  void AppendText(std::string_view text);
  std::string_view TextView() const;
  bool IsOwnText(std::string_view text) const;
  int64_t GetNumber();
  template <class Number>
  void StoreNumber(Number n);

  NodeName* name = nullptr;
  ConfigNode* parent = nullptr;
  SubnodeList* subnodes = nullptr;  // null without subnodes
  union {
    const char* text = noText;  // type String: noText, inlineText or a buffer of its own
    int64_t integer;            // Bool and Int
    uint64_t number;
    double real;
    ::Table* table;
    std::shared_ptr<DataBuffer>* data;
    ConfigNode* target;
  } value;
  uint64_t modificationStamp = 0;

 public:
  std::unique_ptr<FieldSetDef> definition;  // what is prepared from this node; see FieldSetDef
  bool borrowed = false;                    // listed under its parent but owned elsewhere

 private:
  NodeType type = NodeType::String;
  NodeFile file : 3 = NodeFile::None;
  bool loaded : 1 = true;
  bool modified : 1 = false;
  bool watched : 1 = false;  // a WeakNode points here
  bool isTemplate : 1 = false;
  uint32_t life = 0;        // which node this record is by now, for WeakNode
  uint32_t targetLife = 0;  // of the node referred to

  // The second cache line.
  size_t textLength = 0;
  size_t textCapacity = 0;  // of a buffer of its own; 0 when the text lies in inlineText, or there is no referenceText
  union {
    char inlineText[48];         // a short text, or a number as text
    std::string* referenceText;  // the path of the node referred to, once somebody has asked for it
  };
};
static_assert(sizeof(ConfigNode) == 128);

inline void FieldSetDef::RefreshIfStale() {
  if (stamp < node->GetModificationStamp()) Refresh();
}

// Nodes come from the pool of their context and go back to it with their whole subtree.
ConfigNode* NewNode(RunContext& ctx, ConfigNode* parent, std::string_view name);  // not put into the parent's list
ConfigNode* AddSubnode(ConfigNode* parent, std::string_view name, std::string_view value = "");
ConfigNode* NewStringNode(RunContext& ctx, std::string_view text);
ConfigNode* NewBoolNode(RunContext& ctx, bool value);
ConfigNode* NewIntNode(RunContext& ctx, int64_t value);
ConfigNode* NewUint64Node(RunContext& ctx, uint64_t value);
ConfigNode* NewFloatNode(RunContext& ctx, double value);
ConfigNode* NewTableNode(RunContext& ctx, Table* table);
ConfigNode* NewDataNode(RunContext& ctx, std::shared_ptr<DataBuffer> data);
ConfigNode* NewNodeReferenceNode(RunContext& ctx, ConfigNode* target);
ConfigNode* NewNodeWithValueOf(ConfigNode* source);
void DeleteNode(ConfigNode* node);

// A detached node that is deleted at the end of its scope.
class OwnedNode {
 public:
  explicit OwnedNode(ConfigNode* node) : node(node) {}
  ~OwnedNode() {
    if (node) DeleteNode(node);
  }
  OwnedNode(const OwnedNode&) = delete;
  OwnedNode& operator=(const OwnedNode&) = delete;
  ConfigNode* operator->() const { return node; }
  ConfigNode& operator*() const { return *node; }
  ConfigNode* get() const { return node; }
  ConfigNode* Release() { return std::exchange(node, nullptr); }

 private:
  ConfigNode* node;
};

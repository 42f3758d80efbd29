/*
 * Keeps the in-memory side of a tree of named, typed values: the lists of subnodes, the look-up by
 * path, and the storage and conversion of values. A node whose contents lie in a file is read on
 * first use, which is why so many methods call EnsureLoaded before they touch the list or the
 * value. A look-up starts in GetSubnodeByPath, which picks the tree to search, and goes group by
 * group through LookUp and GetDirectSubnode, returning to GetSubnodeByPath for the rest of the
 * path. Getters convert from the stored type and most setters into it, while ReleaseValue frees
 * what the old value owned. The nodes of one context share a pool, which supplies their memory,
 * their names and the stamps that tell prepared definitions about changes.
 */
#include "config/config_node.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/errors.h"
#include "base/truncate.h"
#include "config/config_state.h"
#include "config/process_state.h"
#include "config/size_units.h"
#include "config/weak_node.h"

namespace {

// Enough for the longest text WriteNumber makes: 20 characters for -9223372036854775808, 23 for a
// double such as -1.234567890123456e-308. The terminator comes on top, so a buffer needs one byte
// more.
constexpr size_t maximumNumberLength = 32;

// Exact and case-sensitive: "True", "yes" and "1" all count as false.
bool IsTrueText(std::string_view text) {
  return text == "true" || text == "t";
}

// A number in the width of a node's value. Integers wrap, other numbers stop at the ends.
template <class Integer, class Number>
Integer Convert(Number n) {
  // For example, -1 as an int64_t becomes 18446744073709551615 as a uint64_t.
  return static_cast<Integer>(n);
}
// For a double this overload is the more specialized one and wins. A plain static_cast of a double
// outside the integer's range would be undefined behavior.
template <class Integer>
Integer Convert(double x) {
  return Truncate<Integer>(x);
}

// Writes the text of a number and its terminator; the length comes back.
size_t WriteNumber(char* text, int64_t n) {
  // std::to_chars writes no terminator, but the text is also handed out as a C string, so one is
  // added behind it.
  char* end = std::to_chars(text, text + maximumNumberLength, n).ptr;
  *end = '\0';
  return end - text;
}
size_t WriteNumber(char* text, uint64_t n) {
  char* end = std::to_chars(text, text + maximumNumberLength, n).ptr;
  *end = '\0';
  return end - text;
}
size_t WriteNumber(char* text, double x) {
  // 16 significant digits keep 0.1 as "0.1", where 17 would give "0.10000000000000001". The price
  // is that doubles differing only beyond the 16th digit share one text: 0.1 + 0.2 is written as
  // "0.3".
  char* end = std::to_chars(text, text + maximumNumberLength, x, std::chars_format::general, 16).ptr;
  *end = '\0';
  return end - text;
}

}  // namespace

// The stamp is taken after Load, so marks that Load itself sets on the node do not make the result
// stale again. If Load throws, the old stamp stays and the next RefreshIfStale tries once more.
void FieldSetDef::Refresh() {
  Load();
  stamp = NodeBlock::Of(node).pool.NextStamp();
}

// --- Subnodes

const std::vector<ConfigNode*>& ConfigNode::Subnodes() {
  // One empty list shared by all nodes without subnodes, so that a reference can be returned
  // without allocating a list for each.
  static const std::vector<ConfigNode*> none;
  EnsureLoaded();
  return subnodes ? subnodes->nodes : none;
}

ConfigNode* ConfigNode::FirstSubnode() {
  EnsureLoaded();
  // The cursor is kept in the list, not with the caller, so this also restarts a loop over the
  // same node that is still running elsewhere.
  if (subnodes) subnodes->cursor = 0;
  return NextSubnode();
}

// Does not load the node; FirstSubnode has to come first. The cursor is an index, so it stays
// usable when the vector moves its memory.
ConfigNode* ConfigNode::NextSubnode() {
  if (!subnodes || subnodes->cursor >= subnodes->nodes.size()) return nullptr;
  return subnodes->nodes[subnodes->cursor++];
}

unsigned ConfigNode::GetSubnodeCount() {
  return static_cast<unsigned>(Subnodes().size());
}

ConfigNode* ConfigNode::GetSubnodeByNumber(unsigned n) {
  const auto& nodes = Subnodes();
  if (n < nodes.size()) return nodes[n];
  throw PlainError("Internal: Attempt to get node number " + std::to_string(n) + " from node " + GetFullName() +
                   ", which has only " + std::to_string(nodes.size()) + " subnodes");
}

// Only links the node in and sets its parent; a second subnode of the same name is not refused.
// Callers that build or load a tree pass false for markModified so that it does not count as
// changed.
void ConfigNode::InsertSubnode(ConfigNode* node, ConfigNode* before, ConfigNode* after, bool markModified) {
  EnsureLoaded();
  if (!subnodes) subnodes = Pool().NewList();
  auto& nodes = subnodes->nodes;
  auto place = nodes.end();
  // When both neighbors are given, the one that comes first in the list decides.
  if (before || after)
    place = std::find_if(nodes.begin(), nodes.end(),
                         [before, after](const ConfigNode* other) { return other == before || other == after; });
  if (place == nodes.end()) {
    subnodes->Add(node);
  } else {
    // In the list a, b, c, `before` = b gives position 1 + 0 and `after` = b gives 1 + 1, which is
    // in front of c.
    subnodes->Insert(place - nodes.begin() + (*place == before ? 0 : 1), node);
  }
  node->parent = this;
  if (markModified) MarkModified();
}

void ConfigNode::ReplaceSubnode(ConfigNode* old, ConfigNode* replacement) {
  EnsureLoaded();
  if (!subnodes) return;
  const auto place = std::ranges::find(subnodes->nodes, old);
  if (place == subnodes->nodes.end()) return;
  *place = replacement;
  old->parent = nullptr;
  replacement->parent = this;
  // The pointer was exchanged behind the list's back, so its index by name could still lead to the
  // old node.
  subnodes->DropIndex();
}

// Leaves the node's parent pointer alone. The result tells the callers whether the node was really
// listed here, so that they neither detach nor delete one that belongs to another list.
bool ConfigNode::RemoveFromList(ConfigNode* node) {
  if (!subnodes) return false;
  auto place = std::find(subnodes->nodes.begin(), subnodes->nodes.end(), node);
  if (place == subnodes->nodes.end()) return false;
  subnodes->Remove(place - subnodes->nodes.begin());
  return true;
}

// From here on the caller is responsible for the node, for instance through an OwnedNode.
void ConfigNode::DetachSubnode(ConfigNode* node) {
  EnsureLoaded();
  if (RemoveFromList(node)) node->parent = nullptr;
}

void ConfigNode::ReorderSubnodes(std::vector<ConfigNode*> order) {
  EnsureLoaded();
  if (!subnodes) return;
  subnodes->nodes = std::move(order);
  subnodes->DropIndex();  // of several nodes with one name it knows the first
}

void ConfigNode::DeleteAllSubnodes() {
  EnsureLoaded();  // or its file would bring them back
  // The pointer is cleared before the list is deleted, so the node never shows a list that is
  // being taken apart.
  if (subnodes) Pool().DeleteList(std::exchange(subnodes, nullptr));
}

void ConfigNode::DeleteSubnode(ConfigNode* node) {
  EnsureLoaded();
  if (RemoveFromList(node)) DeleteNode(node);
}

void ConfigNode::DeleteNodeByPath(const char* path) {
  ConfigNode* node = GetSubnodeByPath(path, IfMissing::Raise);
  // The node is listed under its direct parent, not under the node where the path began: for
  // "a.b", b has to leave the list of a.
  node->parent->DeleteSubnode(node);
}

// --- Names, changes and copies

const char* ConfigNode::GetName() const {
  return name->text();
}

void ConfigNode::SetName(std::string_view newName) {
  if (newName.empty()) throw PlainError("Internal Error: Empty node name");
  // The parent's index goes by name and would still find the node under the old one.
  if (parent && parent->subnodes) parent->subnodes->DropIndex();
  NameTable& names = Pool().names;
  // The new name is acquired before the old one is released. So the name's entry survives when
  // both are equal, and newName may even point into the old name.
  names.Release(std::exchange(name, names.Acquire(newName)));
}

void ConfigNode::MarkModified(bool up, bool down) {
  NodePool& pool = Pool();
  modified = true;
  modificationStamp = pool.NextStamp();
  // RefreshIfStale looks at the stamp of its own node alone, so a change has to be carried up for
  // definitions prepared from an ancestor to notice it.
  if (up) {
    for (ConfigNode* node = parent; node; node = node->parent) {
      node->modified = true;
      node->modificationStamp = pool.NextStamp();
    }
  }
  if (down && subnodes) {
    // Passes false for `up`, since the ancestors have been dealt with once already. Subnodes that
    // are still in a file are not loaded for this.
    for (ConfigNode* node : subnodes->nodes) node->MarkModified(false, true);
  }
}

// The modification stamp stays, so a definition that has not yet seen the last change is still
// refreshed.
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

// Copies name, type, value and subnodes into the same pool, but neither the modified marks nor the
// prepared definition. Going through Subnodes() reads groups that still lie in files, so cloning a
// high node can load a lot.
ConfigNode* ConfigNode::Clone() {
  ConfigNode* copy = NewNodeIn(Pool(), nullptr, *name);
  copy->CopyTypeAndValueFrom(this);
  for (ConfigNode* node : Subnodes()) copy->InsertSubnode(node->Clone(), nullptr, nullptr, false);
  return copy;
}

ConfigNode* NewNode(RunContext& ctx, ConfigNode* parent, std::string_view name) {
  return NewNodeIn(Nodes(ctx), parent, name);
}

ConfigNode* NewStringNode(RunContext& ctx, std::string_view text) {
  ConfigNode* node = Nodes(ctx).AllocateUntitled();
  node->SetStringValue(text);
  return node;
}

template <class Value>
static ConfigNode* NewNodeWith(RunContext& ctx, NodeType type, void (ConfigNode::*set)(Value), Value value) {
  ConfigNode* node = Nodes(ctx).AllocateUntitled();
  // The type must be set before the value, because the setters convert into the type they find: on
  // a String node, SetIntValue(5) would store the text "5".
  node->SetType(type);
  (node->*set)(std::move(value));
  return node;
}

ConfigNode* NewBoolNode(RunContext& ctx, bool value) {
  return NewNodeWith(ctx, NodeType::Bool, &ConfigNode::SetBoolValue, value);
}
ConfigNode* NewIntNode(RunContext& ctx, int64_t value) {
  return NewNodeWith(ctx, NodeType::Int, &ConfigNode::SetIntValue, value);
}
ConfigNode* NewUint64Node(RunContext& ctx, uint64_t value) {
  return NewNodeWith(ctx, NodeType::Uint64, &ConfigNode::SetUint64Value, value);
}
ConfigNode* NewFloatNode(RunContext& ctx, double value) {
  return NewNodeWith(ctx, NodeType::Float, &ConfigNode::SetFloatValue, value);
}
ConfigNode* NewTableNode(RunContext& ctx, Table* table) {
  return NewNodeWith(ctx, NodeType::Table, &ConfigNode::SetTableValue, table);
}
ConfigNode* NewDataNode(RunContext& ctx, std::shared_ptr<DataBuffer> data) {
  return NewNodeWith(ctx, NodeType::Data, &ConfigNode::SetDataValue, std::move(data));
}
ConfigNode* NewNodeReferenceNode(RunContext& ctx, ConfigNode* target) {
  return NewNodeWith(ctx, NodeType::NodeReference, &ConfigNode::SetNodeReference, target);
}

// Takes no name and no subnodes along, and puts the new node in the context of the source.
ConfigNode* NewNodeWithValueOf(ConfigNode* source) {
  ConfigNode* node = Nodes(source->GetContext()).AllocateUntitled();
  node->CopyTypeAndValueFrom(source);
  return node;
}

// Does not look for an existing subnode of that name and marks nothing as modified; a caller whose
// change is to be saved or noticed calls MarkModified itself.
ConfigNode* AddSubnode(ConfigNode* parent, std::string_view name, std::string_view value) {
  ConfigNode* node = NewNodeIn(NodeBlock::Of(parent).pool, parent, name);
  if (!value.empty()) node->SetStringValue(value);
  parent->InsertSubnode(node, nullptr, nullptr, false);
  return node;
}

void DeleteNode(ConfigNode* node) {
  // The pool is found by rounding the node's address down to the head of its block, so the node
  // must not be null and must come from a pool.
  NodeBlock::Of(node).pool.Delete(node);
}

// --- Paths

ConfigNode* ConfigNode::FindSubnode(std::string_view subnodeName) {
  EnsureLoaded();
  if (!subnodes) return nullptr;
  // Names are shared entries of the pool's table. A name that is not in the table belongs to no
  // node here, which answers many misses without a look at the list.
  const NodeName* known = Pool().names.Find(subnodeName);
  return known ? subnodes->Find(known) : nullptr;
}

// Each group of a path costs nested calls in LookUp, so the limit also bounds the stack. The
// length is compared first because it is cheap: 1001 dots between nonempty groups take at least
// 2003 characters, so ordinary paths are never counted through.
static bool IsTooDeep(std::string_view path) {
  return path.size() > 2 * maximumNodeDepth && std::count(path.begin(), path.end(), '.') > int{maximumNodeDepth};
}

// LookUp calls this again for the rest of the path, so the special cases below apply at every step
// and not just to the node where the search began.
ConfigNode* ConfigNode::GetSubnodeByPath(std::string_view path, IfMissing ifMissing, bool searchDescendants) {
  ProcessState& state = Tree();
  if (IsTooDeep(path)) {
    if (ifMissing == IfMissing::ReturnNull) return nullptr;
    throw PlainError("No node has so long a path: " + std::string(path.substr(0, 100)) + "...");
  }
  if (searchDescendants) {
    // These are too large to be read and searched as a whole.
    if (this == state.currentLanguage || this == state.preferences || this == state.language || this == state.internal)
      throw InternalError();
    // A miss is not final: the ordinary look-up below then raises, creates or returns null as the
    // caller asked.
    if (ConfigNode* hit = LookUpInDescendants(path)) return hit;
  }
  if ((this == state.root || this == state.currentLanguage) && path.starts_with("lang_"))
    return LookUpText(path, ifMissing);
  // Full names lead to the language modules themselves, everything else is asked of the language in use.
  if (this == state.language && !FindSubnode(path.substr(0, path.find('.')))) return LookUpText(path, ifMissing);
  // The documentation in use is asked first, then the fallback, both without raising. Only then
  // does the docs node itself answer, with the caller's wish for missing nodes.
  if (this == state.docs) {
    for (ConfigNode* docs : {state.currentDocs, state.fallbackDocs}) {
      ConfigNode* hit = docs ? docs->LookUp(path, IfMissing::ReturnNull) : nullptr;
      if (hit) return hit;
    }
  }
  return LookUp(path, ifMissing);
}

// A text of the current language, or the English one where it has not been translated.
ConfigNode* ConfigNode::LookUpText(std::string_view path, IfMissing ifMissing) {
  ProcessState& state = Tree();
  for (ConfigNode* language : {state.currentLanguage, state.fallbackLanguage}) {
    ConfigNode* hit = language ? language->LookUp(path, IfMissing::ReturnNull) : nullptr;
    if (hit) return hit;
  }
  // Both languages have missed. The current one is asked again with the caller's ifMissing, so
  // that a new node is created there and an error names it.
  return (state.currentLanguage ? state.currentLanguage : this)->LookUp(path, ifMissing);
}

// Resolves the first group and hands on the rest: "a.b.c" is split into "a" and "b.c". A path
// without a dot is the last step and goes to GetDirectSubnode.
ConfigNode* ConfigNode::LookUp(std::string_view path, IfMissing ifMissing) {
  size_t dot = path.find('.');
  if (dot == path.npos) return GetDirectSubnode(path, ifMissing);
  std::string_view group = path.substr(0, dot);
  std::string_view rest = path.substr(dot + 1);
  if (group == "*") return GetSubnodeByPath(rest, IfMissing::Raise, true);
  // At the root the prefix adds nothing, so "root.a.b" is the same as "a.b". At other nodes "root"
  // is a name like any other.
  if (group == "root" && this == Tree().root) return GetSubnodeByPath(rest, ifMissing);

  // An empty group, as in ".x", means the parent. A node without one is treated like a missing
  // group.
  ConfigNode* next = parent;
  // With Create, missing groups are made along the way. With Raise the subnode is asked for
  // quietly, so that the message below can name the group and the node.
  if (!group.empty())
    next = GetDirectSubnode(group, ifMissing == IfMissing::Create ? IfMissing::Create : IfMissing::ReturnNull);
  if (next) return next->GetSubnodeByPath(rest, ifMissing);
  if (ifMissing == IfMissing::ReturnNull) return nullptr;
  throw PlainError("Unknown configuration group \"" + std::string(group) + "\" in node \"" + GetFullName() + "\"");
}

// Tries the whole path at this node first and then goes through each subnode to its full depth, so
// a hit deep in the first subnode wins over a shallow one in the second.
ConfigNode* ConfigNode::LookUpInDescendants(std::string_view path) {
  if (ConfigNode* hit = LookUp(path, IfMissing::ReturnNull)) return hit;
  // Reading one from its file may add others behind it.
  for (size_t i = 0; i < Subnodes().size(); i++) {
    if (ConfigNode* hit = Subnodes()[i]->LookUpInDescendants(path)) return hit;
  }
  return nullptr;
}

ConfigNode* ConfigNode::GetDirectSubnode(std::string_view subnodeName, IfMissing ifMissing) {
  if (ConfigNode* hit = FindSubnode(subnodeName)) return hit;
  // Only directories and the root can have subnodes in files of their own that are not listed yet,
  // so other nodes are spared the access to the disk.
  if (file == NodeFile::Directory || this == Tree().root) {
    if (ConfigNode* hit = LoadSubnode(subnodeName)) return hit;
  }
  if (ifMissing == IfMissing::Create) return AddSubnode(this, subnodeName);
  if (ifMissing == IfMissing::ReturnNull) return nullptr;
  RaiseMissing(subnodeName);
}

void ConfigNode::RaiseMissing(std::string_view subnodeName) {
  if (this == Tree().profiles) {
    throw PlainError("unknown profile '" + std::string(subnodeName) + "' ('korvane -a list_profiles' lists them)");
  }
  std::string message = "Couldn't find node " + std::string(subnodeName);
  if (this != Tree().root) message += " in " + GetFullName();
  throw PlainError(message);
}

// Builds the path from its end: for c in b in a it grows from "c" to "b.c" to "a.b.c". The root
// adds no name; the path of a detached node starts at its topmost ancestor.
std::string ConfigNode::GetFullName() {
  std::string path;
  for (const ConfigNode* node = this; node && node != Tree().root; node = node->parent) {
    if (node != this) path.insert(0, 1, '.');
    path.insert(0, *node->name);
  }
  return path;
}

bool ConfigNode::IsInRootTree() {
  for (const ConfigNode* node = this; node; node = node->parent) {
    if (node == Tree().root) return true;
  }
  return false;
}

// --- Storage of values

std::string_view ConfigNode::TextView() const {
  // With noText the stored length is left over from an earlier value and must not be used: SetType
  // and StoreText reset the pointer only.
  return value.text == noText ? std::string_view() : std::string_view(value.text, textLength);
}

// Whether the text is a piece of this node's value, which is about to change.
bool ConfigNode::IsOwnText(std::string_view text) const {
  auto isWithin = [text](const char* start, size_t length) {
    // The function objects of the standard library order unrelated pointers too, which the
    // built-in operators do not promise.
    return std::greater_equal<>()(text.data(), start) && std::less<>()(text.data(), start + length);
  };
  // inlineText is checked for every type, because GetText writes numbers there as well.
  return isWithin(inlineText, sizeof(inlineText)) ||
         (type == NodeType::String && isWithin(value.text, TextView().size()));
}

// Leaves type and value as they were, so the caller must set new ones at once or the same memory
// would be freed twice. Tables and target nodes are not owned and not freed. For a reference, a
// textCapacity other than 0 says that referenceText exists.
void ConfigNode::ReleaseValue() {
  isTemplate = false;
  if (type == NodeType::String) {
    if (value.text != noText && value.text != inlineText) free(const_cast<char*>(value.text));
  } else if (type == NodeType::Data) {
    delete value.data;
  } else if (type == NodeType::NodeReference && textCapacity != 0) {
    delete referenceText;
  }
}

// The old value is freed before the text is copied, so the text must not be part of it. Callers
// check with IsOwnText or pass a text that lies elsewhere.
void ConfigNode::StoreText(std::string_view text) {
  ReleaseValue();
  type = NodeType::String;
  value.text = noText;
  AppendText(text);
}

void ConfigNode::AppendText(std::string_view text) {
  if (text.empty()) return;
  if (value.text == noText) {
    value.text = inlineText;
    textLength = textCapacity = 0;
  }
  size_t length = textLength + text.size();
  char* buffer = const_cast<char*>(value.text);
  // The terminator needs a byte as well, so 47 characters still fit into inlineText. Storing 48
  // takes a buffer of 49 bytes, and appending one more makes 49 characters, which reach that
  // capacity and grow it to 98.
  if (length >= std::max(textCapacity, sizeof(inlineText))) {
    // Room to grow for text that is built piece by piece; a value that is set once gets what it needs.
    size_t capacity = textLength == 0 ? length + 1 : 2 * length;
    bool isInline = value.text == inlineText;
    // inlineText is no heap memory and must not go to realloc, which allocates afresh when given
    // null. Its contents are then copied by hand.
    buffer = static_cast<char*>(realloc(isInline ? nullptr : buffer, capacity));
    // A failed realloc keeps the old buffer, and value.text still points to it.
    if (!buffer) throw std::bad_alloc();
    if (isInline) memcpy(buffer, inlineText, textLength);
    value.text = buffer;
    textCapacity = capacity;
  }
  memcpy(buffer + textLength, text.data(), text.size());
  buffer[length] = '\0';
  textLength = length;
}

void ConfigNode::SetType(NodeType newType) {
  ReleaseValue();
  type = newType;
  value.number = 0;  // all bits 0: no object, or the number 0 of every kind
  if (type == NodeType::String) value.text = noText;
  // The field may still hold the capacity of an earlier text and would then claim a referenceText
  // that was never made.
  if (type == NodeType::NodeReference) textCapacity = 0;
}

// --- Reading: each getter converts from what is stored

std::string_view ConfigNode::GetText() {
  EnsureLoaded();
  switch (type) {
    case NodeType::String:
      return TextView();
    case NodeType::Bool:
      return value.integer ? "true" : "false";
    case NodeType::Int:
      return {inlineText, WriteNumber(inlineText, value.integer)};
    case NodeType::Uint64:
      return {inlineText, WriteNumber(inlineText, value.number)};
    case NodeType::Float:
      return {inlineText, WriteNumber(inlineText, value.real)};
    case NodeType::Table:
      return value.table ? "[TABLE]" : "[NULL TABLE]";
    case NodeType::Data:
      // A view into the shared buffer, without a copy.
      return value.data ? std::string_view((*value.data)->bytes) : std::string_view("");
    case NodeType::NodeReference: {
      ConfigNode* target = GetNodeValue();
      if (!target) return "NULL";
      // The string is made on first request, and textCapacity is set only after that has
      // succeeded. The path is built anew each time, as the target may have been renamed or moved.
      if (textCapacity == 0) referenceText = new std::string;
      textCapacity = 1;
      return *referenceText = target->GetFullName();
    }
    case NodeType::None:
      break;
  }
  throw InternalError();
}

const char* ConfigNode::GetValueAsString() {
  if (type == NodeType::String && loaded) return value.text;
  return GetText().data();
}

bool ConfigNode::GetBoolValue() {
  EnsureLoaded();
  switch (type) {
    case NodeType::String:
      return IsTrueText(TextView());
    case NodeType::Bool:
    case NodeType::Int:
    case NodeType::Uint64:
      return value.number != 0;
    case NodeType::Float:
      return value.real != 0;
    case NodeType::None:
      throw InternalError();
    default:
      return false;
  }
}

// Reads a text up to the first character that is no digit: "12abc" gives 12, "abc" gives 0. Larger
// numbers lose their upper half: an Int of 4294967297 comes back as 1.
int32_t ConfigNode::GetIntValue() {
  EnsureLoaded();
  if (type == NodeType::String) return static_cast<int32_t>(strtol(value.text, nullptr, 10));
  return static_cast<int32_t>(GetNumber());
}

uint64_t ConfigNode::GetUint64Value() {
  EnsureLoaded();
  if (type == NodeType::String) return strtoull(value.text, nullptr, 10);
  // The way through GetNumber would stop at the end of int64_t: 1e19 fits into a uint64_t but not
  // into an int64_t.
  if (type == NodeType::Float) return Convert<uint64_t>(value.real);
  return static_cast<uint64_t>(GetNumber());
}

int64_t ConfigNode::GetInt64Value() {
  EnsureLoaded();
  if (type == NodeType::String) return static_cast<int64_t>(ParseSizeWithUnits(GetContext(), value.text));
  return GetNumber();
}

// Expects a loaded node whose type is not String, as the callers handle texts themselves. A Uint64
// above the range of int64_t comes out negative, and the cast in GetUint64Value turns it back into
// the same number.
int64_t ConfigNode::GetNumber() {
  switch (type) {
    case NodeType::Bool:
    case NodeType::Int:
    case NodeType::Uint64:
      return value.integer;
    case NodeType::Float:
      return Convert<int64_t>(value.real);
    case NodeType::None:
      throw InternalError();
    default:
      return 0;
  }
}

double ConfigNode::GetFloatValue() {
  EnsureLoaded();
  switch (type) {
    case NodeType::String:
      return strtod(value.text, nullptr);
    case NodeType::Bool:
    case NodeType::Int:
      return static_cast<double>(value.integer);
    // Has its own case so that numbers above the range of int64_t stay positive.
    case NodeType::Uint64:
      return static_cast<double>(value.number);
    case NodeType::Float:
      return value.real;
    default:
      return 0;
  }
}

ConfigNode* ConfigNode::GetNodeValue() {
  EnsureLoaded();
  // A record that was deleted or used again carries another life than the one noted in
  // SetNodeReference, and the reference reads as null. This looks at the record even after the
  // deletion, so the pool must keep its memory readable.
  if (type == NodeType::NodeReference) return value.target && value.target->life == targetLife ? value.target : nullptr;
  if (type == NodeType::String) return Tree().root->GetSubnodeByPath(TextView(), IfMissing::Raise);
  if (type == NodeType::None) throw InternalError();
  return nullptr;
}

::Table* ConfigNode::GetTableValue() {
  if (type == NodeType::None) throw InternalError();
  return type == NodeType::Table ? value.table : nullptr;
}

// The caller shares the buffer, which therefore outlives a change or the deletion of this node.
std::shared_ptr<DataBuffer> ConfigNode::GetDataValue() {
  if (type == NodeType::None) throw InternalError();
  return type == NodeType::Data && value.data ? *value.data : nullptr;
}

// --- Writing: each setter converts into the type of the node

void ConfigNode::SetValueFromString(std::string_view text, TextKind kind) {
  EnsureLoaded();
  // The text may lie in a larger one, and the number functions need its end.
  auto terminated = [text] { return std::string(text); };
  switch (type) {
    case NodeType::String:
      return SetStringValue(text, kind);
    case NodeType::Bool:
      value.integer = IsTrueText(text);
      return;
    // The number functions take what they can from the start of the text: "12abc" gives 12, and a
    // text without a number gives 0 and no error.
    case NodeType::Int:
      value.integer = strtol(terminated().c_str(), nullptr, 10);
      return;
    case NodeType::Uint64:
      value.number = strtoull(terminated().c_str(), nullptr, 10);
      return;
    case NodeType::Float:
      value.real = strtod(terminated().c_str(), nullptr);
      return;
    case NodeType::Data:
      return SetDataValue(std::make_shared<DataBuffer>(DataBuffer{std::string(text)}));
    case NodeType::NodeReference:
      // The path is resolved before anything is changed, so an unknown one raises and leaves the
      // old reference in place.
      return SetNodeReference(Tree().root->GetSubnodeByPath(text, IfMissing::Raise));
    case NodeType::Table:
      if (!text.empty()) throw InternalError();
      value.number = 0;  // what a statement without rows gives is no table
      return;
    case NodeType::None:
      throw InternalError();
  }
}

template <class Number>
void ConfigNode::StoreNumber(Number n) {
  EnsureLoaded();
  // Not written to inlineText directly, because StoreText may copy the text to that very place.
  char text[maximumNumberLength + 1];
  switch (type) {
    case NodeType::String:
      return StoreText({text, WriteNumber(text, n)});
    case NodeType::Bool:
      value.integer = n != 0;
      return;
    case NodeType::Int:
      value.integer = Convert<int64_t>(n);
      return;
    case NodeType::Uint64:
      value.number = Convert<uint64_t>(n);
      return;
    case NodeType::Float:
      value.real = static_cast<double>(n);
      return;
    case NodeType::NodeReference:
      throw Error("$lang_messages.ERROR_NUMBER_FOR_NODE", {*name});
    default:
      throw InternalError();
  }
}

void ConfigNode::SetBoolValue(bool newValue) {
  EnsureLoaded();
  // StoreNumber would write "1", which IsTrueText does not take for true when the value is read
  // back.
  if (type == NodeType::String) return StoreText(newValue ? "true" : "false");
  StoreNumber(static_cast<int64_t>(newValue));
}

void ConfigNode::SetIntValue(int64_t newValue) {
  StoreNumber(newValue);
}

void ConfigNode::SetUint64Value(uint64_t newValue) {
  StoreNumber(newValue);
}

void ConfigNode::SetFloatValue(double newValue) {
  StoreNumber(newValue);
}

void ConfigNode::SetTableValue(::Table* table) {
  EnsureLoaded();
  if (type == NodeType::String) return StoreText(table ? "[TABLE]" : "[NULL TABLE]");
  if (type != NodeType::Table) throw InternalError();
  value.table = table;
}

void ConfigNode::SetDataValue(std::shared_ptr<DataBuffer> data) {
  EnsureLoaded();
  if (type == NodeType::String) return StoreText(data ? std::string_view(data->bytes) : "");
  if (type != NodeType::Data) throw InternalError();
  // Drops the node's share in the old buffer. The parameter holds a share of its own, so passing
  // the node its present buffer again works.
  SetType(NodeType::Data);
  if (data) value.data = new std::shared_ptr<DataBuffer>(std::move(data));
}

void ConfigNode::SetNodeValue(ConfigNode* target) {
  EnsureLoaded();
  if (type == NodeType::String) return StoreText(target ? std::string_view(target->GetFullName()) : "NULL");
  if (type == NodeType::NodeReference) return SetNodeReference(target);
  if (type == NodeType::None || type == NodeType::Table || type == NodeType::Data) throw InternalError();
  // Bool and the number types cannot express a node, so they become false or 0 whatever the target
  // is.
  value.number = 0;
}

void ConfigNode::SetStringValue(std::string_view text, TextKind kind) {
  EnsureLoaded();
  // StoreText would free or overwrite the source while it is still needed. The copy lies outside
  // the node, so this repeats only once.
  if (IsOwnText(text)) return SetStringValue(std::string(text), kind);
  StoreText(text);
  // Has to follow StoreText, which clears the mark through ReleaseValue.
  isTemplate = kind == TextKind::Template;
}

void ConfigNode::AppendToStringValue(std::string_view text, TextKind kind) {
  EnsureLoaded();
  if (IsOwnText(text)) return AppendToStringValue(std::string(text), kind);
  // Returns before the conversion below, so appending nothing leaves a number a number.
  if (text.empty()) return;
  // Appending "x" to an Int of 5 gives the String "5x". The copy is needed because GetText may
  // return a view into inlineText.
  if (type != NodeType::String) StoreText(std::string(GetText()));
  // Decided while the old text is still there: an empty value takes the kind of the new part,
  // otherwise both must be templates.
  isTemplate = (isTemplate || TextView().empty()) && kind == TextKind::Template;
  AppendText(text);
}

void ConfigNode::SetNodeReference(ConfigNode* target) {
  EnsureLoaded();
  SetType(NodeType::NodeReference);
  value.target = target;
  if (!target) return;
  // Marks the target as one whose life will be compared later, as WeakNode does.
  target->watched = true;
  targetLife = target->life;
}

// The source's type picks the setter, and the setter converts into the type of this node. A
// reference to a deleted node is copied as null, or as "NULL" into a String.
void ConfigNode::CopyValueFrom(ConfigNode* source) {
  source->EnsureLoaded();
  switch (source->type) {
    case NodeType::String:
      return SetValueFromString(source->TextView(), source->GetTextKind());
    case NodeType::Bool:
      return SetBoolValue(source->value.integer != 0);
    case NodeType::Int:
      return SetIntValue(source->value.integer);
    case NodeType::Uint64:
      return SetUint64Value(source->value.number);
    case NodeType::Float:
      return SetFloatValue(source->value.real);
    case NodeType::Table:
      return SetTableValue(source->value.table);
    case NodeType::Data:
      return SetDataValue(source->GetDataValue());
    case NodeType::NodeReference:
      return SetNodeValue(source->GetNodeValue());
    case NodeType::None:
      throw InternalError();
  }
}

void ConfigNode::CopyTypeAndValueFrom(ConfigNode* source) {
  // SetType would wipe the value before it could be copied.
  if (source == this) return;
  source->EnsureLoaded();
  // SetType does not load. Without this, the setter would read the node's file after the type was
  // already set.
  EnsureLoaded();
  SetType(source->type);
  if (source->type != NodeType::None) CopyValueFrom(source);
}

// Holds the node without keeping it alive: Get has to be called before each use, and its result
// must not be kept across code that may delete the node.
WeakNode::WeakNode(ConfigNode* node) : node(node), life(node ? node->life : 0) {
  if (node) node->watched = true;
}

ConfigNode* WeakNode::Get() const {
  return node && node->life == life ? node : nullptr;
}

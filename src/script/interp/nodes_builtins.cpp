// Reading, making, changing and saving nodes of the tree.

#include <algorithm>
#include <utility>

#include "base/errors.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/labels.h"
#include "config/node_files.h"
#include "config/options.h"
#include "config/process_state.h"
#include "script/interp/builtin.h"
#include "script/parser/text_cursor.h"

static constexpr std::pair<std::string_view, NodeType> typeNames[] = {
    {"string", NodeType::String},      {"bool", NodeType::Bool},   {"int", NodeType::Int},
    {"uint64", NodeType::Uint64},      {"float", NodeType::Float}, {"table", NodeType::Table},
    {"node", NodeType::NodeReference},
};

static ConfigNode* Root(Call& call) {
  return call.ctx.processState.root;
}

// --- Looking at nodes

// A plain word can do nothing, and so it may become a part of a template: "$lang_stats.reports." . node_name(report).
static Value GetNodeName(Call& call) {
  const std::string_view name = call.Node(0)->GetName();
  return {name, std::ranges::all_of(name, IsNameCharacter) ? TextKind::Template : TextKind::Data};
}

// The path of an option with this short name, or of the node at this path.
static Value NodeNameFromShortcut(Call& call) {
  std::string shortcut(call.Text(0));
  std::string path = GetOptionPathFromShortcut(call.ctx, shortcut);
  if (!path.empty()) return path;
  ConfigNode* node = Root(call)->GetSubnodeByPath(shortcut);
  return node ? node->GetFullName() : "";
}

static Value NodeExists(Call& call) {
  return Root(call)->HasSubnode(call.Text(0)) ? "true" : "false";
}

static Value GetNodeValue(Call& call) {
  return Value::Of(call.Node(0));
}

static Value GetLabelOfNode(Call& call) {
  return GetNodeLabel(call.Node(0));
}

static Value GetNodeType(Call& call) {
  NodeType type = call.Node(0)->GetType();
  for (auto& [name, namedType] : typeNames) {
    if (namedType == type) return name;
  }
  throw Error("$lang_messages.ERROR_INTERNAL_MISC", {"node_type()"});
}

static Value NodeAsString(Call& call) {
  const Value& value = call.Argument(0);
  if (value.Type() == NodeType::Table) {
    return "[TABLE:" + std::to_string(reinterpret_cast<uintptr_t>(value.GetTable())) + "]";
  }
  if (value.IsText() && value.Text(call.ctx).empty()) {
    throw Error("Evaluation error: $lang_messages.ERROR_NODE_AS_STRING_ZERO_LENGTH");
  }
  return {ToConfigText(call.Node(0), {.withTypes = true}), TextKind::Template};  // data in it is escaped
}

static Value GetNodeParent(Call& call) {
  return call.Node(0)->GetParent();
}

static Value CountSubnodes(Call& call) {
  return static_cast<int32_t>(call.Node(0)->GetSubnodeCount());
}

// Whether the path leads elsewhere than to a place below the node: ".x" to a neighbour, "*.x" to the first x anywhere,
// and one of too many parts to an error.
static bool LeadsElsewhere(std::string_view path) {
  size_t parts = 0;
  for (size_t start = 0, end; start != path.npos; start = end == path.npos ? end : end + 1) {
    end = path.find('.', start);
    std::string_view part = path.substr(start, end - start);
    if (part.empty() || part == "*" || ++parts > maximumNodeDepth) return true;
  }
  return false;
}

// The subnode that the second argument names. Scripts sort hits into nodes by what logs and requests say: a path that
// they have not spelled out themselves can't lead out of the node, and is a plain name where it would.
static ConfigNode* FindSubnode(Call& call, IfMissing ifMissing) {
  ConfigNode* node = call.Node(0);
  std::string_view path = call.Text(1);
  if (call.Constant(1) || !LeadsElsewhere(path)) return node->GetSubnodeByPath(path, ifMissing);
  ConfigNode* subnode = node->FindSubnode(path);
  return subnode || ifMissing == IfMissing::ReturnNull ? subnode : AddSubnode(node, path);
}

static Value SubnodeByName(Call& call) {
  return FindSubnode(call, IfMissing::Create);
}

static Value SubnodeByNumber(Call& call) {
  ConfigNode* node = call.Node(0);
  return node->GetSubnodeByNumber(static_cast<unsigned>(call.Int(1)));
}

static Value SubnodeExists(Call& call) {
  return FindSubnode(call, IfMissing::ReturnNull) != nullptr;
}

// --- Values

static Value SetNodeValue(Call& call) {
  ConfigNode* node = call.Node(0);
  call.Argument(1).AssignTo(node);
  node->MarkModified();
  return {};
}

static Value SetSubnodeValue(Call& call) {
  ConfigNode* subnode = FindSubnode(call, IfMissing::Create);
  call.Argument(2).StoreIn(subnode);
  subnode->MarkModified();
  return {};
}

// The type comes as its number.
static Value SetByReference(Call& call) {
  const Value& value = call.Argument(1);
  int type = call.Int(2);
  if (type < static_cast<int>(NodeType::String) || type > static_cast<int>(NodeType::NodeReference)) {
    throw PlainError("There is no node type " + std::to_string(type) + " in set_by_reference()");
  }
  ConfigNode* variable = call.Variable(0, true);
  variable->SetType(static_cast<NodeType>(type));
  value.AssignTo(variable);
  variable->MarkModified();
  return {};
}

static Value SetNodeType(Call& call) {
  ConfigNode* node = call.Node(0);
  std::string_view wanted = call.Text(1);
  NodeType type = NodeType::String;
  for (auto& [name, namedType] : typeNames) {
    if (name == wanted) type = namedType;
  }
  node->SetType(type);
  return {};
}

// --- Making, moving and deleting nodes

static Value MakeNode(Call& call) {
  return NewStringNode(call.ctx, "");
}

static Value StringToNode(Call& call) {
  OwnedNode node(NewStringNode(call.ctx, ""));
  ParseConfigText(node.get(), call.Text(0), "string_to_node()", CfgKind::TakeName, call.Argument(0).GetTextKind());
  return node.Release();
}

// Also reads all groups that have not been read yet: in another place, or under another name, their files would not be
// found.
static size_t GetHeight(ConfigNode* node) {
  size_t height = 0;
  for (ConfigNode* subnode : node->Subnodes()) height = std::max(height, GetHeight(subnode));
  return height + 1;
}

// Raises when a node, with all below it, would lie too deep as a subnode of `parent`.
static void CheckDepth(ConfigNode* node, ConfigNode* parent) {
  size_t depth = GetHeight(node);
  for (; parent; parent = parent->GetParent()) depth++;
  if (depth > maximumNodeDepth)
    throw Error("$lang_messages.ERROR_CONFIG_NESTED_TOO_DEEPLY", {std::to_string(maximumNodeDepth)});
}

// Puts a node into the subnodes of another one, in front of `before` or at the end.
static void MoveNode(Call& call, ConfigNode* node, ConfigNode* parent, ConfigNode* before = nullptr) {
  for (ConfigNode* above = parent; above; above = above->GetParent()) {
    if (above == node) throw PlainError(std::string(call.Name()) + "() can't put a node below itself");
  }
  CheckDepth(node, parent);
  if (node->GetParent()) node->GetParent()->DetachSubnode(node);
  parent->InsertSubnode(node, before);
}

static Value AppendSubnode(Call& call) {
  ConfigNode* parent = call.Node(0);
  MoveNode(call, call.Node(1), parent);
  return {};
}

static Value InsertNode(Call& call) {
  ConfigNode* parent = call.Node(0);
  ConfigNode* node = call.Node(1);
  int index = call.Int(2);
  if (index < 0) {
    throw PlainError("Internal: Attempt to get node number " + std::to_string(index) + " from node " +
                     parent->GetFullName() + ", which has only " + std::to_string(parent->GetSubnodeCount()) +
                     " subnodes");
  }
  // The index counts the subnodes without the one that moves.
  ConfigNode* before = nullptr;
  for (ConfigNode* subnode : parent->Subnodes()) {
    if (subnode == node || index-- > 0) continue;
    before = subnode;
    break;
  }
  MoveNode(call, node, parent, before);
  return {};
}

static void DeleteFromParent(Call& call, ConfigNode* node) {
  ProcessState& state = call.ctx.processState;
  if (state.Needs(node)) {
    throw PlainError(std::string(call.Name()) + "() can't delete " + node->GetFullName() + ", which the program needs");
  }
  if (state.userNode == node) state.userNode = nullptr;
  if (node->GetParent() == state.profiles) return DeleteProfile(node);
  node->GetParent()->DeleteSubnode(node);
}

// With a profile go its files.
static Value DeleteFromTree(Call& call) {
  const Value& designation = call.Argument(0);
  if (designation.IsText() && !Root(call)->HasSubnode(designation.Text(call.ctx))) return {};
  ConfigNode* node = call.Node(0);
  ConfigNode* parent = node->GetParent();
  if (node == Root(call)) throw PlainError("delete_node() can't delete the root of all nodes");
  if (!parent) {
    DeleteNode(node);
    return {};
  }
  DeleteFromParent(call, node);
  if (parent->IsInRootTree()) parent->MarkModified();
  return {};
}

// Without a path the result is a node on its own; otherwise the copy takes the place of the node there.
static Value CloneNode(Call& call) {
  ConfigNode* source = call.Node(0);
  if (!call.Has(1)) {
    ConfigNode* copy = source->Clone();
    copy->SetName("untitled");
    copy->MarkModified(false, true);
    return copy;
  }
  ConfigNode* target = Root(call)->GetSubnodeByPath(call.Text(1), IfMissing::Create);
  ConfigNode* parent = target->GetParent();
  if (target == source || !parent) return {};
  CheckDepth(source, parent);
  OwnedNode copy(source->Clone());  // before the target goes: the source may lie below it
  copy->SetName(target->GetName());
  DeleteFromParent(call, target);
  parent->InsertSubnode(copy.get());
  copy.Release()->MarkModified(true, true);
  return {};
}

static Value OverlayNode(Call& call) {
  ConfigNode* target = call.Node(0);
  CheckDepth(call.Node(1), target->GetParent());
  MergeNode(target, call.Node(1));
  return {};
}

static Value RenameNode(Call& call) {
  ConfigNode* node = call.Node(0);
  GetHeight(node);  // reads what lies in files, which have the old name
  node->SetName(call.Text(1));
  return {};
}

// What earlier versions kept for a session; scripts still call it.
static Value DoNothing(Call&) {
  return {};
}

static const BuiltinFamily nodesBuiltins{
    {"node_name", GetNodeName},
    {"get_node_name_from_shortcut", NodeNameFromShortcut},
    {"node_exists", NodeExists},
    {"node_value", GetNodeValue},
    {"node_label", GetLabelOfNode},
    {"node_type", GetNodeType},
    {"node_as_string", NodeAsString},
    {"node_parent", GetNodeParent},
    {"num_subnodes", CountSubnodes},
    {"subnode_by_name", SubnodeByName},
    {"subnode_by_number", SubnodeByNumber},
    {"subnode_exists", SubnodeExists},
    {"set_node_value", SetNodeValue},
    {"set_subnode_value", SetSubnodeValue},
    {"set_by_reference", SetByReference},
    {"set_node_type", SetNodeType},
    {"new_node", MakeNode},
    {"string_to_node", StringToNode},
    {"add_subnode", AppendSubnode},
    {"insert_node", InsertNode},
    {"delete_node", DeleteFromTree},
    {"clone_node", CloneNode},
    {"overlay_node", OverlayNode},
    {"rename_node", RenameNode},
    {"save_session_changes", DoNothing},
    {"clear_session_changes", DoNothing},
};

#include "script/parser/parse_tree.h"

#include <algorithm>
#include <new>

#include "config/config_node.h"
#include "script/interp/builtin.h"
#include "script/parser/node_kinds.h"

static const NodeKind& ConstantKind() {
  static const NodeKind& kind = *FindNodeKind("constant");
  return kind;
}

std::string_view ParseNode::KindName() const {
  return kind->name;
}

const ParseNode* ParseNode::Argument(std::string_view name) const {
  for (size_t i = 0; i < arguments.size() && i < kind->argumentCount; ++i) {
    if (kind->argumentNames[i] == name) return arguments[i];
  }
  return nullptr;
}

ParseTree::ParseTree(ConfigNode* source)
    : memory(1024), source(source), sourcePath(source ? source->GetFullName() : "internal") {}

ParseTree::~ParseTree() {
  for (ParseNode* node : nodes) node->~ParseNode();
}

ParseNode* ParseTree::Add(ParseNode node) {
  node.tree = this;
  auto* added = new (memory.allocate(sizeof(ParseNode), alignof(ParseNode))) ParseNode(std::move(node));
  nodes.push_back(added);
  return added;
}

ParseNode* ParseTree::New(const NodeKind& kind, int line, std::span<ParseNode* const> arguments) {
  auto* copy = static_cast<ParseNode**>(memory.allocate(arguments.size() * sizeof(ParseNode*), alignof(ParseNode*)));
  std::copy(arguments.begin(), arguments.end(), copy);
  BuiltinHandler run = kind.run ? kind.run : RaiseMissingBuiltin;
  return Add({.kind = &kind, .run = run, .arguments = {copy, arguments.size()}, .line = line});
}

ParseNode* ParseTree::New(const NodeKind& kind, int line, std::initializer_list<ParseNode*> arguments) {
  return New(kind, line, std::span(arguments.begin(), arguments.size()));
}

ParseNode* ParseTree::NewConstant(Value value, int line) {
  return Add({.kind = &ConstantKind(), .constant = std::move(value), .line = line});
}

ParseNode* ParseTree::NewText(std::string_view text, int line) {
  auto* copy = static_cast<char*>(memory.allocate(text.size(), 1));
  std::copy(text.begin(), text.end(), copy);
  return NewConstant(Value::Borrowed({copy, text.size()}, TextKind::Template), line);
}

static ConfigNode* ExportNode(RunContext& ctx, const ParseNode& node, const char* name) {
  ConfigNode* exported = NewNode(ctx, nullptr, name);
  if (node.IsConstant()) {
    node.constant.StoreIn(exported);
    return exported;
  }
  AddSubnode(exported, "type", node.KindName());
  // Lists ("concatenate", "do_all") hold their items in one group.
  bool isList = node.kind->form == CallForm::List;
  ConfigNode* parent = isList ? AddSubnode(exported, node.kind->argumentNames[0]) : exported;
  for (size_t i = 0; i < node.arguments.size(); ++i) {
    const char* argumentName = !isList && i < node.kind->argumentCount ? node.kind->argumentNames[i] : "value1";
    parent->InsertSubnode(ExportNode(ctx, *node.arguments[i], argumentName), nullptr, nullptr, false);
  }
  return exported;
}

ConfigNode* ParseTree::ToConfigNode(RunContext& ctx) const {
  return ExportNode(ctx, *root, "parsed");
}

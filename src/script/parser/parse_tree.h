#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <memory_resource>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "script/interp/value.h"

class Call;
class ParseTree;
struct NodeKind;
using BuiltinHandler = Value (*)(Call& call);

// One operation of parsed script text with its arguments.
struct ParseNode {
  const NodeKind* kind = nullptr;  // name, number and argument names
  BuiltinHandler run = nullptr;    // what evaluates it; null for a constant
  std::span<ParseNode* const> arguments;
  Value constant;
  const ParseTree* tree = nullptr;
  int line = 0;             // in the text of the tree, from 1
  bool isSequence = false;  // statements, which give what they all give; not the operands of "."
  // What its built-in has worked out for this place in the script; see Call::Prepared.
  mutable std::shared_ptr<void> prepared;

  bool IsConstant() const { return run == nullptr; }
  std::string_view KindName() const;
  // The argument of this name ("value1", "pattern"), or null.
  const ParseNode* Argument(std::string_view name) const;
};

// What the parser makes of one text: the operations, and where the text came from. It is evaluated
// any number of times. Constants are handed out without a copy, so it must outlive their use.
class ParseTree : public std::enable_shared_from_this<ParseTree> {
 public:
  // `source` is the node that holds the text, or null.
  ParseTree(ConfigNode* source);
  ~ParseTree();
  ParseTree(const ParseTree&) = delete;
  ParseTree& operator=(const ParseTree&) = delete;

  ParseNode* New(const NodeKind& kind, int line, std::initializer_list<ParseNode*> arguments = {});
  ParseNode* New(const NodeKind& kind, int line, std::span<ParseNode* const> arguments);
  ParseNode* NewConstant(Value value, int line);
  ParseNode* NewText(std::string_view text, int line);

  // The node that holds the text, while it exists; its path stays known.
  ConfigNode* Source() const { return source.Get(); }
  const std::string& SourcePath() const { return sourcePath; }

  // The tree in the form of nodes that scripts can walk: "type" and the arguments by name. Detached.
  ConfigNode* ToConfigNode(RunContext& ctx) const;

  ParseNode* root = nullptr;
  // Statements give the value of the last one that had any, as log filters answer; else the values of all, joined.
  bool givesLastAnswer = false;
  std::vector<std::shared_ptr<const ParseTree>> included;  // trees of other texts that this one runs

 private:
  ParseNode* Add(ParseNode node);

  std::pmr::monotonic_buffer_resource memory;
  std::vector<ParseNode*> nodes;
  WeakNode source;
  std::string sourcePath;
};

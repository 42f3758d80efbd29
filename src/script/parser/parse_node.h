#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "script/interp/value.h"

class Call;
struct NodeKind;
using BuiltinHandler = Value (*)(Call& call);

// One operation of parsed script text with its arguments. A tree of these belongs to its ParseTree.
struct ParseNode {
  const NodeKind* kind = nullptr;  // name, number and argument names
  BuiltinHandler run = nullptr;
  std::span<ParseNode* const> arguments;
  Value constant;                        // of a constant: its value
  ConfigNode* sourceFileNode = nullptr;  // the node whose text holds it, and the line there
  int sourceLineNumber = -1;
  // What its built-in has worked out for this place in the script; see Call::Prepared.
  mutable std::shared_ptr<void> prepared;

  bool IsConstant() const;
};

#pragma once

#include <string_view>

#include "script/interp/interpreter.h"

// Variables are nodes: the locals of the current frame, and everything that a dotted path leads to.

// Makes a local variable of the current frame; one of that name is used again, with the new type and no value.
ConfigNode* DefineLocalVariable(RunContext& ctx, std::string_view name, NodeType type);
// The type that a declaration names: "int", "uint64", "string", "bool", "float", "table", "data" or "node". None for
// other names.
NodeType FindTypeOfName(std::string_view name);

// The node that a name stands for: a local variable, a node at that path near the code, in the
// language module, the profile, the preferences or elsewhere in the tree. Null when there is none.
ConfigNode* FindVariable(RunContext& ctx, std::string_view name, ConfigNode* source = nullptr);
// The same, but an unknown name raises. With `createDotted`, a missing path is made below the root.
ConfigNode* ResolveVariableReference(RunContext& ctx, std::string_view name, ConfigNode* source = nullptr,
                                     bool createDotted = false);
// `location` tells the reader where the name was met.
[[noreturn]] void RaiseUnknownVariable(std::string_view name, std::string_view location = "expression");
// The variable that a piece of a script designates: by name, or by a reference to its node. Remembered
// on the parse node, so that loops look a name up once.
ConfigNode* ResolveVariableTarget(RunContext& ctx, const ParseNode& designator, bool createDotted);

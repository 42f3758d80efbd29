#pragma once

#include <string_view>

#include "script/interp/interpreter.h"

// Variables are nodes: the locals of the current frame, and everything that a dotted path leads to.

// Makes a local variable of the current frame; one of that name is used again, with the new type and no value.
ConfigNode* DefineLocalVariable(RunContext& ctx, std::string_view name, NodeType type);
// The type that a declaration names ("int", "uint64", "string", "bool", "float", "table", "data", "node"). Raises for
// others.
NodeType TypeFromName(RunContext& ctx, std::string_view name);

// The node that a name stands for: a local variable, a node at that path near the code, in the
// language module, the profile, the preferences or elsewhere in the tree. Null when there is none.
ConfigNode* FindVariable(RunContext& ctx, std::string_view name, ConfigNode* source = nullptr);
// The same, but an unknown name raises. With `createDotted`, a missing path is made below the root.
// `location` tells the reader of the error where the name was met; null or "" stands for an expression.
ConfigNode* ResolveVariableReference(RunContext& ctx, std::string_view name, ConfigNode* source = nullptr,
                                     bool createDotted = false, const char* location = nullptr);
[[noreturn]] void RaiseUnknownVariable(RunContext& ctx, std::string_view name, std::string_view location);
// The variable that a piece of a script designates: by name, or by a reference to its node. Remembered
// on the parse node, so that loops look a name up once.
ConfigNode* ResolveVariableTarget(RunContext& ctx, const ParseNode& designator, bool createDotted);

#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "script/interp/builtin.h"

struct Parameter {
  std::string name;
  NodeType type;
};

// A subroutine that scripts define. The parser makes it known, so that calls of it can be read, also
// in its own body; running the statement that defines it gives it that body.
struct Subroutine {
  std::string name;
  std::vector<Parameter> parameters;  // of the definition that was read last

  std::vector<Parameter> bodyParameters;  // of the one that ran last
  const ParseNode* body = nullptr;
  std::shared_ptr<const ParseTree> tree;  // that holds the body
};

// What a "subroutine" statement defines when it runs.
struct SubroutineDefinition {
  Subroutine* subroutine;
  std::vector<Parameter> parameters;
};

// Subroutines live as long as the interpreter. One that is no longer listed under "volatile.local" isn't found.
Subroutine* FindSubroutine(RunContext& ctx, std::string_view name);
Subroutine& DeclareSubroutine(RunContext& ctx, std::string_view name, std::vector<Parameter> parameters);

#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "script/parser/parse_tree.h"

// How a call of a built-in is written.
enum class CallForm : uint8_t {
  Fixed,         // name(argument, ...) with all its arguments
  OptionalLast,  // the last argument may be left out
  Operand,       // one operand, usually in parentheses
  None,          // not a call: made by operators and keywords
  List           // the same with any number of arguments, which parse trees show in one group
};

// What Help says about a built-in. The page of the example is /shop/chair.html.
struct FunctionExample {
  const char* call = nullptr;
  const char* result = nullptr;  // "": none, or another one each time
  const char* meaning = nullptr;
};

// One kind of parse node: what it is called, how its call is written and what evaluates it.
struct NodeKind {
  static constexpr int unnumbered = -1;

  constexpr NodeKind(const char* name, int number, CallForm form, std::array<const char*, 10> argumentNames,
                     FunctionExample example = {})
      : name(name), number(number), form(form), argumentNames(argumentNames), example(example) {
    while (argumentCount < argumentNames.size() && argumentNames[argumentCount]) ++argumentCount;
  }

  const char* name;
  int number;  // in the list of the language's built-ins; the program goes by names alone
  CallForm form;
  uint8_t argumentCount = 0;
  std::array<const char*, 10> argumentNames;
  FunctionExample example;
  // Filled in by the family that has the built-in; see interp/builtin.h.
  BuiltinHandler run = nullptr;
  bool isPure = false;
};

// Whether scripts call it by its name.
inline bool IsCallable(const NodeKind& kind) {
  return kind.form <= CallForm::Operand;
}

std::span<const NodeKind> AllNodeKinds();

// The kind of this exact name, or null.
NodeKind* FindNodeKind(std::string_view name);

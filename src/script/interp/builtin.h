#pragma once

#include <initializer_list>
#include <memory>
#include <string_view>

#include "base/debug_output.h"
#include "script/interp/value.h"
#include "script/parser/parse_tree.h"

class Regexp;

// How a built-in function of the script language is written: a handler that reads its arguments
// from the Call and returns the result. How its call looks (names and number of the arguments) is
// data of the parser, see parser/node_kinds.cpp. Each family of built-ins has a file of its own:
//
//   static Value StartsWith(Call& call) {
//     std::string_view text = call.Text(0);
//     return text.starts_with(call.Text(1));
//   }
//   static const BuiltinFamily someBuiltins{{"starts_with", StartsWith}, {"write_file", WriteFile}};

// One call that is being evaluated. Arguments are numbered from 0. Each is evaluated when the
// handler first asks for it, and its value is kept until the handler returns, together with the
// texts handed out. A built-in that acts reads all its arguments first.
class Call {
 public:
  Call(RunContext& ctx, const ParseNode& node);
  ~Call();
  Call(const Call&) = delete;
  Call& operator=(const Call&) = delete;

  RunContext& ctx;
  const ParseNode& node;

  const Call* const outer;  // the call whose argument this one is

  const char* Name() const;  // of the built-in

  size_t Count() const { return node.arguments.size(); }
  // Whether the optional argument was given.
  bool Has(size_t i) const { return i < Count(); }
  const Value& Argument(size_t i) { return evaluated >> i & 1 ? *Slot(i) : EvaluateOnce(i); }
  std::string_view Text(size_t i) { return Argument(i).Text(ctx); }
  // The text of the first argument, for a built-in that changes no variable. That of a variable is not copied where all
  // other arguments are constants.
  std::string_view FirstText();
  bool Bool(size_t i) { return Argument(i).Bool(); }
  int32_t Int(size_t i) { return Argument(i).Int(); }
  double Float(size_t i) { return Argument(i).Float(); }
  // The node that the argument designates, by a reference or a path from the root. Raises when there is none.
  // All arguments are evaluated first.
  ConfigNode* Node(size_t i);
  // The same for a "result" argument: a missing path is made.
  ConfigNode* NodeToFill(size_t i);
  // The variable that the argument names. Raises when it is unknown, but makes a missing dotted path with `create`.
  ConfigNode* Variable(size_t i, bool create = false);

  // Evaluates the argument anew at each call: bodies and conditions of loops.
  Value Evaluate(size_t i);
  // The value of an argument that is a constant of the script, else null.
  const Value* Constant(size_t i) const;

  // What depends only on this place in the script is worked out once: `make()` runs on the first call from here.
  template <class T, class Make>
  T& Prepared(Make make) {
    if (!node.prepared) node.prepared = std::make_shared<T>(make());
    return *static_cast<T*>(node.prepared.get());
  }
  // The argument as a regular expression. A constant one is compiled on the first call only. Uses the Prepared slot.
  const Regexp& Pattern(size_t i);

  // Debug lines of category "f" (evaluation). A text that came from outside may be passed as it is.
  bool Tracing() const { return IsDebugOn(Debug::Scripts); }
  void Trace(const char* message, std::initializer_list<std::string_view> parameters);

 private:
  static constexpr size_t maxArguments = 10;
  Value* Slot(size_t i) { return reinterpret_cast<Value*>(storage) + i; }
  const Value& EvaluateOnce(size_t i);
  void EvaluateAll();

  uint32_t evaluated = 0;  // bit i: the value of argument i is in storage
  alignas(Value) std::byte storage[maxArguments * sizeof(Value)];
};

// What evaluates a call of a name that the parser knows, but for which this program has no built-in.
Value RaiseMissingBuiltin(Call& call);

struct Builtin {
  const char* name;
  BuiltinHandler run;
};

// Makes the built-ins of a file known: a static object there. A name may be taken only once.
class BuiltinFamily {
 public:
  BuiltinFamily(std::initializer_list<Builtin> builtins);
};

// The same for built-ins whose result follows from their arguments and the settings of the run, and which do nothing
// else. Log filters with these alone are not run again on a line that says the same: see FilterEffects.
class PureBuiltinFamily : BuiltinFamily {
 public:
  PureBuiltinFamily(std::initializer_list<Builtin> builtins);
};

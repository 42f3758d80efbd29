/*
 * Connects the handlers of built-ins with the parser's node kinds and supplies them with argument
 * values while a script runs. Families enter their handlers by name. At run time each Call makes
 * itself the innermost one of its interpreter, evaluates arguments into its own storage on
 * request, and on its end destroys them and hands the place back to the outer call. Calls must
 * therefore end in the reverse order of their start.
 */
#include "script/interp/builtin.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <new>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/regexp.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/control_flow.h"
#include "script/interp/evaluate.h"
#include "script/interp/interpreter.h"
#include "script/interp/variables.h"
#include "script/parser/node_kinds.h"

BuiltinFamily::BuiltinFamily(std::initializer_list<Builtin> builtins) {
  for (const Builtin& builtin : builtins) {
    NodeKind* kind = FindNodeKind(builtin.name);
    if (!kind || kind->run) {  // a mistake in the program, found by its first start
      std::fprintf(stderr, "Built-in %s is %s\n", builtin.name, kind ? "registered twice" : "unknown to the parser");
      std::abort();
    }
    kind->run = builtin.run;
  }
}

PureBuiltinFamily::PureBuiltinFamily(std::initializer_list<Builtin> builtins) : BuiltinFamily(builtins) {
  // The base class has already ended the program if a name was unknown, so the lookup cannot give
  // null here.
  for (const Builtin& builtin : builtins) FindNodeKind(builtin.name)->isPure = true;
}

Value RaiseMissingBuiltin(Call& call) {
  throw PlainError(std::string("This program has no built-in ") + call.Name() + "()");
}

Call::Call(RunContext& ctx, const ParseNode& node)
    : ctx(ctx), node(node), outer(std::exchange(Interpreter(ctx).innermostCall, this)) {
  // Only the outermost call of an interpreter switches the running one. The interpreter it
  // displaces is kept in `waiting`, and the destructor of the same call puts it back.
  if (!outer) Interpreter(ctx).waiting = std::exchange(runningInterpreter, &Interpreter(ctx));
}

Call::~Call() {
  Interpreter(ctx).innermostCall = outer;
  if (!outer) runningInterpreter = Interpreter(ctx).waiting;
  // Each pass clears the lowest set bit: with 0b101, slot 0 is destroyed and then slot 2. Slots
  // without a bit hold no object and must not be touched.
  for (uint32_t left = evaluated; left; left &= left - 1) Slot(std::countr_zero(left))->~Value();
}

const char* Call::Name() const {
  return node.kind->name;
}

const Value& Call::EvaluateOnce(size_t i) {
  // The storage has ten slots, so an index of 10 or more is refused even if the script gave that
  // many arguments. Evaluate(i) has no such limit.
  if (i >= maxArguments || !Has(i)) {
    throw PlainError(std::string(Name()) + "() needs at least " + std::to_string(i + 1) + " arguments");
  }
  // A constant is handed out from the parse tree and sets no bit, so the destructor leaves it
  // alone.
  if (const Value* constant = Constant(i); constant && !IsLeaving(ctx)) return *constant;
  Restore isArgument(Interpreter(ctx).fillsTemplate, false);
  Value* value = new (Slot(i)) Value(Evaluate(i));
  // The bit is set only after the value exists. If the evaluation throws, the destructor does not
  // take the raw slot for a value.
  evaluated |= 1u << i;
  return *value;
}

std::string_view Call::FirstText() {
  const ParseNode& first = *node.arguments[0];
  const bool isAlone = std::all_of(node.arguments.begin() + 1, node.arguments.end(),
                                   [](const ParseNode* argument) { return argument->IsConstant(); });
  // Evaluating another argument could change or delete the variable while its text is still in
  // use. Constants run nothing, so only with them is the text taken directly from the node.
  if (first.run != VariableValue || !isAlone) return Text(0);
  return ResolveVariableTarget(ctx, *first.arguments[0], false)->GetText();
}

Value Call::Evaluate(size_t i) {
  return ::Evaluate(ctx, *node.arguments[i]);
}

ConfigNode* Call::Variable(size_t i, bool create) {
  return ResolveVariableTarget(ctx, *node.arguments[i], create);
}

const Value* Call::Constant(size_t i) const {
  return Has(i) && node.arguments[i]->IsConstant() ? &node.arguments[i]->constant : nullptr;
}

// An argument that is evaluated later could delete a node that was handed out.
void Call::EvaluateAll() {
  for (size_t i = 0; i < Count(); ++i) Argument(i);
}

ConfigNode* Call::Node(size_t i) {
  EvaluateAll();
  const Value& designation = Argument(i);
  bool isEmpty = designation.IsText() && designation.Text(ctx).empty();
  ConfigNode* designated = isEmpty ? nullptr : designation.Node(ctx);
  if (!designated) {
    throw PlainError(std::string("NULL node in ") + Name() + "(); node name=" + std::string(Text(i)) + "\n");
  }
  return designated;
}

// A node is within itself. If either pointer is null, the answer is false.
static bool IsWithin(const ConfigNode* node, const ConfigNode* outer) {
  while (node && node != outer) node = node->GetParent();
  return node != nullptr;
}

ConfigNode* Call::NodeToFill(size_t i) {
  EvaluateAll();
  const Value& path = Argument(i);
  ConfigNode* node =
      path.IsText() ? ctx.processState.root->GetSubnodeByPath(path.Text(ctx), IfMissing::Create) : Node(i);
  ConfigNode* profile = ctx.processState.profile;
  // Both directions count, since the node to fill may lie inside the profile or contain it.
  // Without a profile neither test holds.
  if (IsWithin(node, profile) || IsWithin(profile, node))
    throw Error("$lang_messages.ERROR_RESULT_OVER_PROFILE", {node->GetFullName()});
  return node;
}

const Regexp& Call::Pattern(size_t i) {
  struct CompiledPattern {
    std::string pattern;
    Regexp expression;
  };
  // The slot is cast without a check, so a handler that uses Pattern cannot keep another type in
  // Prepared.
  auto& compiled = Prepared<CompiledPattern>([] { return CompiledPattern{}; });
  if (compiled.expression.IsValid() && Constant(i)) return compiled.expression;
  std::string_view pattern = Text(i);
  // A computed pattern is compiled again only when its text differs from the last one: "a", "a",
  // "b" takes two compilations. The returned reference shows the new expression after such a
  // change.
  if (!compiled.expression.IsValid() || compiled.pattern != pattern) {
    compiled = {std::string(pattern), CompileRegexp(pattern)};
  }
  return compiled.expression;
}

void Call::Trace(const char* message, std::initializer_list<std::string_view> parameters) {
  if (!Tracing()) return;
  int number = 0;
  for (std::string_view value : parameters) {
    // The values become param1, param2 and so on, which the message can name; they are not joined
    // to the text that is expanded.
    SetMessageParameter(ctx, ("param" + std::to_string(++number)).c_str(), value);
  }
  DebugLine(Debug::Scripts, ExpandText(ctx, message));
}

/*
 * Declares, defines and calls the subroutines of scripts. Declaring stores name and parameters;
 * running the definition later adds the body, and a call evaluates its arguments in the caller's
 * frame, binds them in a new one and evaluates the body there. The interpreter's map owns the
 * subroutines and their addresses are handed out, so entries have to stay where they are.
 */
#include "script/interp/subroutines.h"

#include "base/debug_output.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "config/process_state.h"
#include "script/interp/interpreter.h"
#include "script/interp/variables.h"

Subroutine* FindSubroutine(RunContext& ctx, std::string_view name) {
  // The name must be listed here as well as in the map, so removing the node hides a subroutine
  // whose entry still exists.
  ConfigNode* listed = ctx.processState.local;
  if (!listed || !listed->FindSubnode(name)) return nullptr;
  auto& subroutines = Interpreter(ctx).subroutines;
  auto found = subroutines.find(name);
  return found == subroutines.end() ? nullptr : &found->second;
}

// Declaring a name again reuses its entry and leaves the old body in place, which calls run until
// the new definition does.
Subroutine& DeclareSubroutine(RunContext& ctx, std::string_view name, std::vector<Parameter> parameters) {
  ctx.processState.local->GetSubnodeByPath(name, IfMissing::Create);
  Subroutine& subroutine = Interpreter(ctx).subroutines[std::string(name)];
  subroutine.name = name;
  subroutine.parameters = std::move(parameters);
  return subroutine;
}

static Value DefineSubroutine(Call& call) {
  const auto& definition = *static_cast<SubroutineDefinition*>(call.node.prepared.get());
  Subroutine& subroutine = *definition.subroutine;
  // Set together with the body, since calls check and bind against these and not against a later
  // declaration.
  subroutine.bodyParameters = definition.parameters;
  subroutine.body = call.node.arguments[1];
  // Shares ownership of the tree, so that the body pointer stays valid.
  subroutine.tree = call.node.tree->shared_from_this();
  return {};
}

// A node parameter refers to the node that its argument designates; the others take a converted copy.
static void Bind(RunContext& ctx, const Parameter& parameter, const Value& argument) {
  ConfigNode* variable = DefineLocalVariable(ctx, parameter.name, parameter.type);
  if (parameter.type == NodeType::NodeReference) {
    variable->SetNodeReference(argument.Node(ctx));
  } else {
    argument.AssignTo(variable);
  }
  if (IsDebugOn(Debug::Scripts)) {
    DebugLine(Debug::Scripts, "Set subroutine parameter '", parameter.name, "' to '", variable->GetText(), "'");
  }
}

static Value CallSubroutine(Call& call) {
  RunContext& ctx = call.ctx;
  const Subroutine& subroutine = *static_cast<Subroutine*>(call.node.prepared.get());
  CheckStackDepth();
  if (!subroutine.body) throw PlainError("Subroutine " + subroutine.name + "() is called before it is defined");
  // The definition that ran last may take another number of parameters than the one this call was
  // read with.
  if (call.Count() != subroutine.bodyParameters.size()) {
    throw PlainError("Subroutine " + subroutine.name + "() now has " +
                     std::to_string(subroutine.bodyParameters.size()) + " parameters, but is called with " +
                     std::to_string(call.Count()));
  }
  // All arguments belong to the frame of the caller, also when one of them calls this subroutine.
  std::vector<Value> arguments;
  arguments.reserve(call.Count());
  {
    Restore areArguments(Interpreter(ctx).fillsTemplate, false);
    for (size_t i = 0; i < call.Count(); ++i) arguments.push_back(call.Evaluate(i));
  }
  // The body may define the subroutine anew.
  std::shared_ptr<const ParseTree> tree = subroutine.tree;
  // Held locally with its tree, so a new definition can replace both members while the old body
  // still runs.
  const ParseNode* body = subroutine.body;

  DebugLine(Debug::Scripts, "Calling subroutine '", subroutine.name, "'");
  FrameScope frame(ctx, &subroutine.name, &call.node);
  for (size_t i = 0; i < arguments.size(); ++i) Bind(ctx, subroutine.bodyParameters[i], arguments[i]);
  Value result = Evaluate(ctx, *body);
  EndStatement(ctx, result);  // it may refer to the parameters
  DebugLine(Debug::Scripts, "Done calling subroutine '", subroutine.name, "'");
  // A return in the body ends this call only, not the caller's statements too.
  ctx.returnFlag = false;
  // The result may borrow text from local variables, so it takes its own copy before the frame
  // goes.
  result.Own();
  return result;
}

static const BuiltinFamily subroutinesBuiltins{{"subroutine", DefineSubroutine}, {"subroutine_call", CallSubroutine}};

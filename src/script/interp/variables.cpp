/*
 * Turns the names in a script into the nodes they stand for, and makes the locals. A look-up tries
 * the visible locals, then a branch that the prefix names, then a fixed row of places, and last
 * the path from the root. ResolveVariableTarget stands in front of this: it evaluates a computed
 * designator each time, but remembers the node of a constant name on the parse node. What it
 * remembers counts for one scope number and one profile, so DefineLocalVariable has to give the
 * frame a new number when it adds a local.
 */
#include "script/interp/variables.h"

#include <iterator>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"

// Goes from the newest local down to `from`, so a later variable hides an earlier one of the same
// name. With 3 locals and `from` 1 it visits 2 and 1.
static ConfigNode* FindLocal(InterpreterState& state, std::string_view name, size_t from) {
  for (size_t i = state.locals.size(); i-- > from;) {
    if (state.locals[i]->GetName() == name) return state.locals[i];
  }
  return nullptr;
}

ConfigNode* DefineLocalVariable(RunContext& ctx, std::string_view name, NodeType type) {
  InterpreterState& state = Interpreter(ctx);
  Frame& frame = state.frames.back();
  // A local below firstLocal is hidden by the new one, not used again.
  ConfigNode* variable = FindLocal(state, name, frame.firstLocal);
  if (!variable) {
    variable = NewNode(ctx, ctx.processState.currentContext, name);
    state.locals.push_back(variable);
    // A name remembered earlier in this frame may now mean the new local; the new number makes
    // ResolveVariableTarget look it up again.
    frame.scope = ++state.lastScope;
  }
  variable->SetType(type);
  if (type == NodeType::Data) variable->SetDataValue(std::make_shared<DataBuffer>());
  return variable;
}

NodeType FindTypeOfName(std::string_view name) {
  static constexpr std::pair<std::string_view, NodeType> types[] = {
      {"int", NodeType::Int},   {"uint64", NodeType::Uint64},      {"string", NodeType::String},
      {"bool", NodeType::Bool}, {"float", NodeType::Float},        {"table", NodeType::Table},
      {"data", NodeType::Data}, {"node", NodeType::NodeReference},
  };
  for (auto& [typeName, type] : types) {
    if (typeName == name) return type;
  }
  return NodeType::None;
}

// Asks for the first part of the path by its name alone: a look-up by path would search the disk for
// each place that doesn't have it.
static ConfigNode* FindBelow(ConfigNode* place, std::string_view path) {
  // "a.b.c" asks the place for "a" and that node for "b.c"; a name without a dot is asked for
  // whole. A null place gives null, so callers may pass places that don't exist.
  size_t dot = path.find('.');
  ConfigNode* node = place ? place->FindSubnode(path.substr(0, dot)) : nullptr;
  return node && dot != path.npos ? node->GetSubnodeByPath(path.substr(dot + 1)) : node;
}

// Names that begin with one of these branches are looked for there first.
static ConfigNode* FindInNamedBranch(RunContext& ctx, std::string_view name) {
  ProcessState& process = ctx.processState;
  // Here the prefix is part of the path; for the branches below it is cut off, so "internal.a.b"
  // asks that branch for "a.b".
  if (name.starts_with("lang_")) return process.root->GetSubnodeByPath(name);
  const std::pair<std::string_view, ConfigNode*> branches[] = {{"internal.", process.internal},
                                                               {"volatile.", process.volatileNode},
                                                               {"command_line.", process.commandLine},
                                                               {"templates.", process.templates}};
  for (auto& [prefix, branch] : branches) {
    if (name.starts_with(prefix)) return branch ? branch->GetSubnodeByPath(name.substr(prefix.size())) : nullptr;
  }
  return nullptr;
}

ConfigNode* FindVariable(RunContext& ctx, std::string_view name, ConfigNode* source) {
  InterpreterState& state = Interpreter(ctx);
  if (ConfigNode* local = FindLocal(state, name, state.frames.back().firstVisible)) return local;
  if (name.empty()) return nullptr;
  if (ConfigNode* found = FindInNamedBranch(ctx, name)) return found;
  ProcessState& process = ctx.processState;
  // The order decides which node wins when several places have the name.
  for (ConfigNode* place : {state.codeParent, source, process.currentLanguage, process.fallbackLanguage,
                            process.profile, process.preferences, process.internal, process.commandLine, process.root,
                            process.volatileNode, process.actionParameters}) {
    if (ConfigNode* found = FindBelow(place, name)) return found;
  }
  return process.root->GetSubnodeByPath(name);  // perhaps a group that has not been read yet
}

ConfigNode* ResolveVariableReference(RunContext& ctx, std::string_view name, ConfigNode* source, bool createDotted) {
  if (ConfigNode* found = FindVariable(ctx, name, source)) return found;
  if (createDotted && name.find('.') != name.npos) {
    return ctx.processState.root->GetSubnodeByPath(name, IfMissing::Create);
  }
  RaiseUnknownVariable(name);
}

void RaiseUnknownVariable(std::string_view name, std::string_view location) {
  throw Error("$lang_messages.ERROR_UNKNOWN_VARIABLE").With("variable_name", name).With("parsing_location", location);
}

namespace {

// What a name in a script meant when it was last looked up.
struct ResolvedVariable {
  // Scope and profile are only compared with the current ones; the profile pointer is not
  // followed.
  uint64_t scope = 0;
  ConfigNode* profile = nullptr;
  WeakNode variable;
};

}  // namespace

ConfigNode* ResolveVariableTarget(RunContext& ctx, const ParseNode& designator, bool createDotted) {
  if (!designator.IsConstant() || designator.constant.Type() == NodeType::NodeReference) {
    Value designated = Evaluate(ctx, designator);
    const Call place(ctx, designator);  // that errors name
    if (designated.Type() != NodeType::NodeReference) {
      return ResolveVariableReference(ctx, designated.Text(ctx), designator.tree->Source(), createDotted);
    }
    if (ConfigNode* variable = designated.Node(ctx)) return variable;
    throw PlainError("The node that is to be read or set doesn't exist");
  }

  uint64_t scope = Interpreter(ctx).frames.back().scope;
  auto* resolved = static_cast<ResolvedVariable*>(designator.prepared.get());
  if (resolved && resolved->scope == scope && resolved->profile == ctx.processState.profile) {
    // The node may have been deleted since; then the name is looked up again.
    if (ConfigNode* variable = resolved->variable.Get()) return variable;
  }
  const Call place(ctx, designator);
  ConfigNode* variable =
      ResolveVariableReference(ctx, designator.constant.Text(ctx), designator.tree->Source(), createDotted);
  // Reached only when the look-up succeeded, so an unknown name leaves nothing remembered. The
  // entry is made once and overwritten later.
  if (!resolved) {
    designator.prepared = std::make_shared<ResolvedVariable>();
    resolved = static_cast<ResolvedVariable*>(designator.prepared.get());
  }
  *resolved = {scope, ctx.processState.profile, WeakNode(variable)};
  return variable;
}

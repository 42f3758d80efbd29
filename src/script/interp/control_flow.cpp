#include "script/interp/control_flow.h"

#include "foundation/errors.h"
#include "script/interp/interpreter.h"
#include "script/interp/variables.h"

// The joined values of the items. A single one that is not empty keeps its type.
Value Concatenate(Call& call) {
  size_t i = 0;
  Value first;
  for (; i < call.Count(); ++i) {
    first = call.Evaluate(i);
    if (!first.IsText() || !first.Text(call.ctx).empty()) break;
  }
  if (call.node.isSequence) EndStatement(call.ctx, first);
  if (i + 1 >= call.Count()) return first;
  JoinedText joined(call.ctx);
  joined.Append(first.Text(call.ctx), first.GetTextKind());
  for (++i; i < call.Count(); ++i) {
    AppendValue(call.ctx, *call.node.arguments[i], joined);
    if (call.node.isSequence) joined.EndStatement();
  }
  return joined.CountParts() > 1 ? joined.Finish() : first;
}

static Value DoAll(Call& call) {
  for (size_t i = 0; i < call.Count(); ++i) call.Evaluate(i);
  return {};
}

static Value Discard(Call& call) {
  call.Evaluate(0);
  return {};
}

static Value If(Call& call) {
  if (call.Bool(0)) return call.Evaluate(1);
  return call.Has(2) ? call.Evaluate(2) : Value();
}

static Value And(Call& call) {
  return call.Bool(0) && call.Bool(1);
}

static Value Or(Call& call) {
  return call.Bool(0) || call.Bool(1);
}

static Value Not(Call& call) {
  return call.Text(0) == "true" ? "false" : "true";
}

// Ends or continues a loop after a pass. A "return" stays on its way, up to the subroutine.
static bool GoesOn(RunContext& ctx) {
  ctx.nextFlag = false;
  return !std::exchange(ctx.lastFlag, false) && !ctx.returnFlag;
}

// Any condition but the text "false" lets a loop go on.
static bool Holds(Call& call, size_t condition) {
  return call.Evaluate(condition).Text(call.ctx) != "false";
}

static Value While(Call& call) {
  JoinedText output(call.ctx);
  while (Holds(call, 0)) {
    AppendValue(call.ctx, *call.node.arguments[1], output);
    output.EndStatement();
    if (!GoesOn(call.ctx)) break;
  }
  return output.Finish();
}

static Value For(Call& call) {
  JoinedText output(call.ctx);
  for (call.Evaluate(0); Holds(call, 1); call.Evaluate(2)) {
    AppendValue(call.ctx, *call.node.arguments[3], output);
    output.EndStatement();
    if (!GoesOn(call.ctx)) break;
  }
  return output.Finish();
}

static Value ForEach(Call& call) {
  RunContext& ctx = call.ctx;
  const Value& container = call.Argument(1);
  if (container.IsText() && container.Text(ctx).empty()) {
    RaiseMessage(ctx, "Evaluation error: $lang_messages.ERROR_ITERATING_OVER_ZERO_LENGTH_NODE");
  }
  ConfigNode* parent = container.Node(ctx);
  if (!parent) RaiseText(ctx, "NULL node in foreach; node name=" + std::string(container.Text(ctx)) + "\n");
  // What the body adds gets no pass, and neither does what it deletes.
  std::vector<WeakNode> subnodes;
  for (ConfigNode* subnode : parent->Subnodes(ctx)) subnodes.emplace_back(subnode);
  JoinedText output(call.ctx);
  for (const WeakNode& weak : subnodes) {
    ConfigNode* subnode = weak.Get();
    if (!subnode) continue;
    call.Variable(0)->SetNodeValue(ctx, subnode);
    AppendValue(ctx, *call.node.arguments[2], output);
    output.EndStatement();
    if (!GoesOn(ctx)) break;
  }
  return output.Finish();
}

static Value Next(Call& call) {
  call.ctx.nextFlag = true;
  return {};
}

static Value Last(Call& call) {
  call.ctx.lastFlag = true;
  return {};
}

static Value Return(Call& call) {
  call.ctx.returnFlag = true;
  return {};
}

static const BuiltinFamily family{
    {"concatenate", Concatenate},
    {"do_all", DoAll},
    {"discard", Discard},
    {"if", If},
    {"and", And},
    {"or", Or},
    {"not", Not},
    {"while", While},
    {"for", For},
    {"foreach", ForEach},
    {"next", Next},
    {"last", Last},
    {"return", Return},
};

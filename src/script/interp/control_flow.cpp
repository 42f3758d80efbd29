#include "script/interp/control_flow.h"

#include <array>

#include "base/errors.h"
#include "config/config_node.h"
#include "script/interp/interpreter.h"
#include "script/interp/variables.h"

namespace {

// What statements, or the passes of a loop, give together.
class StatementValues {
 public:
  explicit StatementValues(Call& call) : call(call), joined(call.ctx) {}

  void Add(const ParseNode& statement) {
    if (!call.node.tree->givesLastAnswer) {
      AppendValue(call.ctx, statement, joined);
      return joined.EndStatement();
    }
    Value value = Evaluate(call.ctx, statement);
    if (value.IsText() && value.Text(call.ctx).empty()) return;
    if (IsDecision(answer) && !IsDecision(value)) return;
    value.Own();
    answer = std::move(value);
  }
  Value Finish() { return call.node.tree->givesLastAnswer ? std::move(answer) : joined.Finish(); }

 private:
  // What a built-in returns that nobody asked for is no answer to the question what becomes of the entry.
  bool IsDecision(const Value& value) const {
    const std::string_view text = value.Text(call.ctx);
    return text == "reject" || text == "done" || text == "accept";
  }

  Call& call;
  JoinedText joined;
  Value answer;
};

}  // namespace

// The joined values of the items. A single one that is not empty keeps its type.
Value Concatenate(Call& call) {
  if (call.node.isSequence && call.node.tree->givesLastAnswer) {
    StatementValues values(call);
    for (const ParseNode* statement : call.node.arguments) values.Add(*statement);
    return values.Finish();
  }
  size_t i = 0;
  Value first;
  for (; i < call.Count(); ++i) {
    first = call.Evaluate(i);
    const bool isText = first.IsText() || first.Type() == NodeType::Data;
    if (!isText || !first.Text(call.ctx).empty()) break;
  }
  if (call.node.isSequence) EndStatement(call.ctx, first);
  if (i + 1 >= call.Count()) return first;
  JoinedText joined(call.ctx);
  joined.Append(first.Text(call.ctx), first.GetTextKind());
  const size_t partsOfFirst = joined.CountParts();  // none for the root, whose path is empty
  for (++i; i < call.Count(); ++i) {
    AppendValue(call.ctx, *call.node.arguments[i], joined);
    if (call.node.isSequence) joined.EndStatement();
  }
  return joined.CountParts() > partsOfFirst ? joined.Finish() : first;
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
  // There may be thousands of "else if".
  const ParseNode* otherwise = call.Has(2) ? call.node.arguments[2] : nullptr;
  while (otherwise && otherwise->run == If) {
    Call next(call.ctx, *otherwise);
    if (next.Bool(0)) return next.Evaluate(1);
    otherwise = next.Has(2) ? otherwise->arguments[2] : nullptr;
  }
  return otherwise ? Evaluate(call.ctx, *otherwise) : Value();
}

// "and" and "or": the operands from left to right, up to the first one that decides. A chain of them, which leans to
// the left, takes one call for many.
static Value EvaluateChain(Call& call, bool decisive) {
  Restore areArguments(Interpreter(call.ctx).fillsTemplate, false);
  std::array<const ParseNode*, 50> chain;
  size_t length = 0;
  const ParseNode* first = &call.node;
  for (; first->run == call.node.run && length < chain.size(); first = first->arguments[0]) chain[length++] = first;
  bool value = Evaluate(call.ctx, *first).Bool();
  while (length > 0 && value != decisive) value = Evaluate(call.ctx, *chain[--length]->arguments[1]).Bool();
  return value;
}

static Value And(Call& call) {
  return EvaluateChain(call, false);
}

static Value Or(Call& call) {
  return EvaluateChain(call, true);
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
  StatementValues output(call);
  while (Holds(call, 0)) {
    output.Add(*call.node.arguments[1]);
    if (!GoesOn(call.ctx)) break;
  }
  return output.Finish();
}

static Value For(Call& call) {
  StatementValues output(call);
  for (call.Evaluate(0); Holds(call, 1); call.Evaluate(2)) {
    output.Add(*call.node.arguments[3]);
    if (!GoesOn(call.ctx)) break;
  }
  return output.Finish();
}

static Value ForEach(Call& call) {
  RunContext& ctx = call.ctx;
  const Value& container = call.Argument(1);
  if (container.IsText() && container.Text(ctx).empty()) {
    throw Error("Evaluation error: $lang_messages.ERROR_ITERATING_OVER_ZERO_LENGTH_NODE");
  }
  ConfigNode* parent = container.Node(ctx);
  if (!parent) throw PlainError("NULL node in foreach; node name=" + std::string(container.Text(ctx)) + "\n");
  // What the body adds gets no pass, and neither does what it deletes.
  std::vector<WeakNode> subnodes;
  for (ConfigNode* subnode : parent->Subnodes()) subnodes.emplace_back(subnode);
  StatementValues output(call);
  for (const WeakNode& weak : subnodes) {
    ConfigNode* subnode = weak.Get();
    if (!subnode) continue;
    call.Variable(0)->SetNodeValue(subnode);
    output.Add(*call.node.arguments[2]);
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

static const PureBuiltinFamily conditionBuiltins{
    {"concatenate", Concatenate},
    {"do_all", DoAll},
    {"discard", Discard},
    {"if", If},
    {"and", And},
    {"or", Or},
    {"not", Not},
};
static const BuiltinFamily loopBuiltins{
    {"while", While}, {"for", For}, {"foreach", ForEach}, {"next", Next}, {"last", Last}, {"return", Return},
};

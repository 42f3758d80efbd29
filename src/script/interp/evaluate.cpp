/*
 * Turns script statements into parse trees and runs them. The tree for a node's text is kept as
 * the node's definition and made again once the node has changed, while a bare string is parsed at
 * each call. Either way the tree goes to Run, which evaluates it apart from the control flow of
 * the script around it. compile() puts its text into a node of its own, so that evaluate() and
 * get_parsed_node() find the tree there through the same cache.
 */
#include "script/interp/evaluate.h"

#include <typeinfo>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/process_state.h"
#include "script/interp/interpreter.h"

namespace {

// The statements of a node's text, kept on the node.
class ParsedText final : public FieldSetDef {
 public:
  ParsedText(ConfigNode* node, FieldNames fieldNames) : FieldSetDef(node), fieldNames(fieldNames) {}
  void Load() override { tree = Parse(node, fieldNames); }
  static std::shared_ptr<const ParseTree> Parse(ConfigNode* node, FieldNames fieldNames) {
    return ParseInfixStatements(node->GetContext(), node->GetText(), node, fieldNames);
  }

  FieldNames fieldNames;
  std::shared_ptr<const ParseTree> tree;
};

// A copy of the pointer: the text may change while it runs.
std::shared_ptr<const ParseTree> GetParsedText(ConfigNode* node, FieldNames fieldNames) {
  if (!node->definition) node->definition = std::make_unique<ParsedText>(node, fieldNames);
  FieldSetDef& definition = *node->definition;
  // A node has room for one definition. If that is of another kind, or was parsed with other field
  // names, it stays as it is and the text is parsed for this call alone.
  if (typeid(definition) != typeid(ParsedText) || static_cast<ParsedText&>(definition).fieldNames != fieldNames) {
    return ParsedText::Parse(node, fieldNames);
  }
  definition.RefreshIfStale();
  return static_cast<ParsedText&>(definition).tree;
}

Value Run(RunContext& ctx, const ParseTree& tree, ConfigNode* codeParent) {
  SeparateFlow flow(ctx);
  InterpreterState& state = Interpreter(ctx);
  Restore parent(state.codeParent, codeParent);
  Restore joining(state.fillsTemplate, false);
  Value value = Evaluate(ctx, *tree.root);
  // Done while the caller still holds the tree: if the node was parsed anew during the run, that
  // pointer may be the last one to it.
  value.Own();
  return value;
}

// --- Code that a script prepares itself

// The result refers to a node that holds the text and what was parsed.
Value Compile(Call& call) {
  const Value& code = call.Argument(0);
  if (code.GetTextKind() == TextKind::Data) throw Error("$lang_messages.ERROR_COMPILING_DATA", {call.Text(0)});
  ConfigNode* holder = NewStringNode(call.ctx, call.Text(0));
  holder->SetName("compile()");  // errors name the text so
  // Parsing now lets a syntax error surface in compile() instead of in the first evaluate().
  GetParsedText(holder, FieldNames::None);
  return holder;
}

std::shared_ptr<const ParseTree> GetCompiledArgument(Call& call) {
  ConfigNode* holder = call.Node(0);
  const FieldSetDef* prepared = holder->definition.get();
  // A node without parsed statements is refused here, not parsed on the spot.
  if (!prepared || typeid(*prepared) != typeid(ParsedText)) {
    throw PlainError(std::string(call.Name()) + "() needs what compile() has returned");
  }
  return GetParsedText(holder, FieldNames::None);
}

// "next", "last" and "return" in the code also act on the caller.
Value EvaluateCompiled(Call& call) {
  std::shared_ptr<const ParseTree> tree = GetCompiledArgument(call);
  Restore parent(Interpreter(call.ctx).codeParent, call.Node(0)->GetParent());
  Value value = ::Evaluate(call.ctx, *tree->root);
  value.Own();
  return value;
}

Value GetParsedNode(Call& call) {
  return GetCompiledArgument(call)->ToConfigNode(call.ctx);
}

const BuiltinFamily evaluateBuiltins{
    {"compile", Compile}, {"evaluate", EvaluateCompiled}, {"get_parsed_node", GetParsedNode}};

}  // namespace

Value GetCompiledCode(ConfigNode* node, FieldNames fieldNames) {
  return Run(node->GetContext(), *GetParsedText(node, fieldNames), node->GetParent());
}

Value GetCompiledCode(RunContext& ctx, std::string_view statements) {
  return Run(ctx, *ParseInfixStatements(ctx, statements), nullptr);
}

Value CompileNodeByPath(RunContext& ctx, std::string_view path) {
  return GetCompiledCode(ctx.processState.root->GetSubnodeByPath(path, IfMissing::Raise));
}

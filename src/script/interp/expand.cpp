// Template text: references and embedded statements give way to their values.

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/hooks.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/rights.h"
#include "script/interp/control_flow.h"
#include "script/interp/evaluate.h"
#include "script/interp/interpreter.h"
#include "script/interp/variables.h"
#include "script/parser/node_kinds.h"
#include "script/parser/text_cursor.h"

namespace {

size_t FindSpecial(std::string_view text, size_t from) {
  while (from < text.size() && text[from] != '$' && text[from] != '{' && text[from] != '\\') ++from;
  return from;
}

// The statements in the text of a node, by their places in it.
class StatementsOfNode final : public FieldSetDef {
 public:
  using FieldSetDef::FieldSetDef;
  void Load() override { byPlace.clear(); }

  std::unordered_map<size_t, EmbeddedStatements> byPlace;
};

// Expands one template. What a reference or embedded statements give is expanded in turn, on its own, if it is a
// template, and then stands: it is not read again together with the text around it.
class Expansion {
 public:
  // `source` is the node whose text it is, or null: errors name it, and names are looked up near it.
  Expansion(RunContext& ctx, std::string& output, std::string_view text, ConfigNode* source)
      : ctx(ctx),
        output(output),
        text(text),
        source(source),
        sourceStamp(source ? source->GetModificationStamp() : 0) {}

  void Run();

 private:
  // These return the position behind what they have replaced.
  size_t InsertReference(size_t start);
  size_t InsertStatements(size_t start);
  void InsertVariable(std::string_view name, size_t position);
  EmbeddedStatements GetStatements(size_t position);
  EmbeddedStatements Parse(size_t position);
  StatementsOfNode* FindParsedStatements();
  // "templates.page:12", for errors.
  std::string Place(size_t position) const;

  RunContext& ctx;
  std::string& output;
  const std::string_view text;
  const WeakNode source;
  const uint64_t sourceStamp;
};

// Appends a text as it is shown.
void Show(RunContext& ctx, std::string& output, std::string_view text, TextKind kind, ConfigNode* source = nullptr) {
  if (kind == TextKind::Data || !HasReferences(text)) {
    output += text;
    return;
  }
  CheckStackDepth();
  const std::string copy(text);  // statements in it may change where it came from
  Expansion(ctx, output, copy, source).Run();
}

void Expansion::Run() {
  std::optional<FrameScope> frame;  // the statements of one text share their variables
  const Call* caller = Interpreter(ctx).innermostCall;
  for (size_t position = 0;;) {
    size_t special = FindSpecial(text, position);
    output += text.substr(position, special - position);
    if (special == text.size()) return;
    std::string_view rest = text.substr(special);
    if (rest[0] == '$') {
      position = InsertReference(special);
    } else if (rest.starts_with("{=")) {
      if (!frame) frame.emplace(ctx, nullptr, caller ? &caller->node : nullptr);
      position = InsertStatements(special);
      if (ctx.nextFlag || ctx.lastFlag || ctx.returnFlag) return;
    } else {
      // A backslash makes the reference or the statements behind it plain text.
      bool isEscape = rest.starts_with("\\$") || rest.starts_with("\\{") || rest.starts_with("\\}");
      output += isEscape ? rest[1] : rest[0];
      position = special + (isEscape ? 2 : 1);
    }
  }
}

std::string Expansion::Place(size_t position) const {
  ConfigNode* node = source.Get();
  if (!node) return "expression";
  auto line = 1 + std::count(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(position), '\n');
  return std::string(node->GetFullName()) + ":" + std::to_string(line);
}

size_t Expansion::InsertReference(size_t start) {
  if (start + 1 == text.size()) {
    output += '$';
    return text.size();
  }
  size_t nameStart = start + 1;
  if (text[nameStart] == '(') {
    size_t nameEnd = text.find(')', ++nameStart);
    if (nameEnd == text.npos) {
      SetMessageParameter(ctx, "p", text.substr(start + 1));
      std::string message = GetMessageText(ctx, "Evaluation error: $lang_messages.ERROR_MISSING_PAREN_TO_END_VAR");
      if (source.Get()) message += " (at " + Place(start) + ")";
      throw PlainError(message);
    }
    InsertVariable(text.substr(nameStart, nameEnd - nameStart), start);
    return nameEnd + 1;
  }
  auto isNameAt = [this](size_t i) { return i < text.size() && IsNameCharacter(text[i]); };
  size_t nameEnd = nameStart;
  while (isNameAt(nameEnd) || (nameEnd < text.size() && text[nameEnd] == '.' && isNameAt(nameEnd + 1))) ++nameEnd;
  InsertVariable(text.substr(nameStart, nameEnd - nameStart), start);
  return nameEnd;
}

void Expansion::InsertVariable(std::string_view name, size_t position) {
  if (name.empty()) {
    output += "(EMPTYVARNAME)";
    return;
  }
  if (IsAllDigits(name)) {
    size_t number = 0;
    for (char digit : name) number = std::min<size_t>(10 * number + (digit - '0'), 1'000'000);
    output += GetLastMatch(ctx).Group(number);
    return;
  }
  ConfigNode* node = FindVariable(ctx, name, source.Get());
  if (!node) RaiseUnknownVariable(name, Place(position));
  Show(ctx, output, node->GetText(), node->GetTextKind(), node);
}

// Null when the text is no node's, or the node has another text by now.
StatementsOfNode* Expansion::FindParsedStatements() {
  ConfigNode* node = source.Get();
  if (!node || node->GetModificationStamp() != sourceStamp) return nullptr;
  if (!node->definition) node->definition = std::make_unique<StatementsOfNode>(node);
  auto* parsed = dynamic_cast<StatementsOfNode*>(node->definition.get());
  if (parsed) parsed->RefreshIfStale();
  return parsed;
}

EmbeddedStatements Expansion::Parse(size_t position) {
  size_t end = position;
  std::shared_ptr<const ParseTree> tree = ParseEmbeddedStatements(ctx, text, end, source.Get());
  return {std::move(tree), end - position};
}

// Those in a loop and those of a page come again and again, so they are remembered: by their place in the text of a
// node, or by what they say, if that is short.
EmbeddedStatements Expansion::GetStatements(size_t position) {
  constexpr size_t longestRemembered = 1000;
  constexpr size_t mostRemembered = 1000;
  if (StatementsOfNode* parsed = FindParsedStatements()) {
    auto known = parsed->byPlace.find(position);
    if (known == parsed->byPlace.end()) known = parsed->byPlace.emplace(position, Parse(position)).first;
    return known->second;
  }
  if (text.size() - position > longestRemembered) return Parse(position);

  auto& remembered = Interpreter(ctx).embeddedStatements;
  std::string key(text.substr(position));
  auto known = remembered.find(key);
  if (known != remembered.end()) return known->second;
  if (remembered.size() >= mostRemembered) remembered.clear();
  return remembered.emplace(std::move(key), Parse(position)).first->second;
}

size_t Expansion::InsertStatements(size_t start) {
  constexpr size_t openingLength = 2;
  auto [tree, length] = GetStatements(start + openingLength);
  Value value;
  {
    Restore filling(Interpreter(ctx).fillsTemplate, true);
    JoinedText joined(ctx);
    AppendValue(ctx, *tree->root, joined);
    value = joined.Finish();
  }
  Show(ctx, output, value.Text(ctx), value.GetTextKind());
  return start + openingLength + length;
}

// The node that the script prints: "print(templates.head)", "print(@'templates.head')". Null for other texts.
ConfigNode* GetPrintedNode(Call& call) {
  static const NodeKind* const nodeValue = FindNodeKind("node_value");
  const ParseNode& message = *call.node.arguments[0];
  if (message.kind == nodeValue) return Call(call.ctx, message).Node(0);
  return message.run == VariableValue ? ResolveVariableTarget(call.ctx, *message.arguments[0], false) : nullptr;
}

// "expand" and "print".
Value ExpandArgument(Call& call) {
  RunContext& ctx = call.ctx;
  CheckStackDepth();
  ConfigNode* node = GetPrintedNode(call);
  const Value message = node ? Value::Of(node) : call.Argument(0);
  if (!message.IsText()) return message;
  std::string output;
  Show(ctx, output, message.Text(ctx), message.GetTextKind(), node);
  return output;
}

const BuiltinFamily expandBuiltins{{"expand", ExpandArgument}};

std::string ExpandApart(RunContext& ctx, std::string_view text, ConfigNode* source) {
  std::string output;
  // Without a tree, at the very start and end of the program, there is nothing to refer to.
  if (!ctx.processState.root) return output = text;
  SeparateFlow flow(ctx);
  WithoutDebugLines silence(Debug::Scripts);
  Show(ctx, output, text, TextKind::Template, source);
  return output;
}

std::string ExpandNode(ConfigNode* node) {
  RunContext& ctx = node->GetContext();
  Restore parent(Interpreter(ctx).codeParent, node->GetParent());
  Restore match(Interpreter(ctx).lastMatch, {});  // "$5" in it is none of the script that happens to ask
  return ExpandApart(ctx, node->GetText(), node);
}

const bool hooksRegistered = [] {
  hooks.expandText = ExpandText;
  hooks.expandNode = ExpandNode;
  return true;
}();

}  // namespace

bool HasReferences(std::string_view text) {
  return FindSpecial(text, 0) != text.size();
}

std::string ExpandPart(RunContext& ctx, std::string_view text) {
  SeparateFlow flow(ctx);
  std::string output;
  Show(ctx, output, text, TextKind::Template);
  return output;
}

std::string ExpandText(RunContext& ctx, std::string_view text) {
  // What the program itself shows to visitors has references alone.
  if (Contains(text, "{=")) RequireChangeAllowed(ctx);
  return ExpandApart(ctx, text, nullptr);
}

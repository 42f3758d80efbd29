// Template text: references and embedded statements give way to their values.

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "config/node_access.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "foundation/errors.h"
#include "foundation/hooks.h"
#include "script/interp/control_flow.h"
#include "script/interp/evaluate.h"
#include "script/interp/interpreter.h"
#include "script/interp/variables.h"
#include "script/parser/node_kinds.h"
#include "script/parser/text_cursor.h"

namespace {

// Texts that insert one another are followed this deep; what lies deeper is shown as it stands.
constexpr int maximumDepth = 100;

size_t FindSpecial(std::string_view text, size_t from) {
  while (from < text.size() && text[from] != '$' && text[from] != '{' && text[from] != '\\') ++from;
  return from;
}

// Where a text comes from decides what it may do.
enum class Origin {
  Author,   // written for its place by somebody who may do everything
  Program,  // messages, labels, options: nothing in it acts
  Value,    // inserted into another text: nothing in it acts, and what means nothing is shown as it stands
};

// The statements in the text of a node, by their places in it.
class StatementsOfNode final : public FieldSetDef {
 public:
  using FieldSetDef::FieldSetDef;
  void Load(RunContext&) override { byPlace.clear(); }

  std::unordered_map<size_t, EmbeddedStatements> byPlace;
};

// Expands one text. What a reference or embedded statements give is expanded in turn, on its own, and
// then stands: it is not read again together with the text around it.
class Expansion {
 public:
  // `source` is the node whose text it is, or null: errors name it, and names are looked up near it.
  Expansion(RunContext& ctx, std::string& output, Origin origin, std::string_view text, ConfigNode* source)
      : ctx(ctx),
        output(output),
        origin(origin),
        text(text),
        source(source),
        sourceStamp(source ? source->GetModificationStamp() : 0) {}

  void Run();

 private:
  // These return the position behind what they have replaced.
  size_t InsertReference(size_t start);
  size_t InsertStatements(size_t start);
  size_t RunStatements(size_t start);
  // False for what is to be shown as it stands: a name without a meaning in a value, which must not make the text
  // around it fail, and a variable whose own text this is.
  bool InsertVariable(std::string_view name, size_t position);
  void InsertValue(std::string_view value, Origin valueOrigin, ConfigNode* valueVariable = nullptr);
  EmbeddedStatements GetStatements(size_t position);
  EmbeddedStatements Parse(size_t position);
  StatementsOfNode* FindParsedStatements();
  // "templates.page:12", for errors.
  std::string Place(size_t position) const;

  RunContext& ctx;
  std::string& output;
  const Origin origin;
  const std::string_view text;
  const WeakNode source;
  const uint64_t sourceStamp;
  const Expansion* outer = nullptr;      // of the text that this one was inserted into
  const ConfigNode* variable = nullptr;  // whose value the text is
  int depth = 0;
};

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
      bool isEscape = rest.starts_with("\\$") || rest.starts_with("\\{=");
      output += isEscape ? rest[1] : rest[0];
      position = special + (isEscape ? 2 : 1);
    }
  }
}

std::string Expansion::Place(size_t position) const {
  ConfigNode* node = source.Get();
  if (!node) return "expression";
  auto line = 1 + std::count(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(position), '\n');
  return std::string(node->GetFullName(ctx)) + ":" + std::to_string(line);
}

size_t Expansion::InsertReference(size_t start) {
  size_t nameStart = start + 1;
  size_t nameEnd = nameStart;
  size_t end;
  if (nameStart < text.size() && text[nameStart] == '(') {
    nameEnd = text.find(')', ++nameStart);
    if (nameEnd == text.npos && origin != Origin::Value) {
      SetMessageParameter(ctx, "p", text.substr(start + 1));
      sstring message = GetMessageText(ctx, "Evaluation error: $lang_messages.ERROR_MISSING_PAREN_TO_END_VAR");
      if (source.Get()) message += " (at " + Place(start) + ")";
      RaiseText(ctx, message);
    }
    end = nameEnd + 1;
  } else {
    auto isNameAt = [this](size_t i) { return i < text.size() && IsNameCharacter(text[i]); };
    while (isNameAt(nameEnd) || (nameEnd < text.size() && text[nameEnd] == '.' && isNameAt(nameEnd + 1))) ++nameEnd;
    end = nameEnd;
  }
  bool isLast = start + 1 == text.size();
  if (!isLast && nameEnd != text.npos && InsertVariable(text.substr(nameStart, nameEnd - nameStart), start)) return end;
  output += '$';
  return start + 1;
}

// Texts that come with the installation may do in an inserted place what they may do in their own.
bool IsInstalledText(RunContext& ctx, const ConfigNode* node) {
  const ProcessState& process = ctx.processState;
  for (; node; node = node->GetParent()) {
    if (node == process.templates || node == process.language || node == process.docs) return true;
  }
  return false;
}

bool Expansion::InsertVariable(std::string_view name, size_t position) {
  bool mustExist = origin != Origin::Value;
  if (name.empty()) {
    if (mustExist) output += "(EMPTYVARNAME)";
    return mustExist;
  }
  if (IsAllDigits(name)) {
    // What an expression has matched is data: nothing in it is evaluated.
    if (!mustExist && !GetLastMatch(ctx).recorded) return false;
    size_t number = 0;
    for (char digit : name) number = std::min<size_t>(10 * number + (digit - '0'), 1'000'000);
    output += GetLastMatch(ctx).Group(ctx, number);
    return true;
  }
  ConfigNode* node = FindVariable(ctx, name, source.Get());
  if (!node && mustExist) RaiseUnknownVariable(ctx, name, Place(position));
  if (!node) return false;
  for (const Expansion* e = this; e; e = e->outer) {
    if (e->variable == node) return false;
  }
  InsertValue(node->GetText(ctx), IsInstalledText(ctx, node) ? origin : Origin::Value, node);
  return true;
}

void Expansion::InsertValue(std::string_view value, Origin valueOrigin, ConfigNode* valueVariable) {
  if (FindSpecial(value, 0) == value.size() || depth >= maximumDepth) {
    output += value;
    return;
  }
  std::string copy(value);  // statements in it may change the variable
  Expansion inner(ctx, output, valueOrigin, copy, valueOrigin == Origin::Value ? nullptr : valueVariable);
  inner.outer = this;
  inner.variable = valueVariable;
  inner.depth = depth + 1;
  inner.Run();
}

// Null when the text is no node's, or the node has another text by now.
StatementsOfNode* Expansion::FindParsedStatements() {
  ConfigNode* node = source.Get();
  if (!node || node->GetModificationStamp() != sourceStamp) return nullptr;
  if (!node->definition) node->definition = std::make_unique<StatementsOfNode>(node);
  auto* parsed = dynamic_cast<StatementsOfNode*>(node->definition.get());
  if (parsed) parsed->RefreshIfStale(ctx);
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

size_t Expansion::RunStatements(size_t start) {
  constexpr size_t openingLength = 2;
  InterpreterState& state = Interpreter(ctx);
  Restore harmless(state.harmlessOnly, origin != Origin::Author || state.harmlessOnly);
  auto [tree, length] = GetStatements(start + openingLength);
  std::string value;
  {
    Restore toBeExpanded(state.joinsTemplateText, true);
    AppendValue(ctx, *tree->root, value);
  }
  InsertValue(value, Origin::Value);
  return start + openingLength + length;
}

// Statements that may not act, or that came with a value and mean nothing, are shown as they stand. When values run one
// another, the outermost one is: one that prints itself twice would otherwise go on for ages.
size_t Expansion::InsertStatements(size_t start) {
  size_t outputLength = output.size();
  bool& runsValue = Interpreter(ctx).runsValue;
  bool isShownOnFailure = origin == Origin::Value && !runsValue;
  try {
    Restore running(runsValue, runsValue || origin == Origin::Value);
    return RunStatements(start);
  } catch (const RefusedCall&) {
  } catch (const Error&) {
    if (!isShownOnFailure) throw;
  }
  output.resize(outputLength);
  size_t end = text.find("=}", start);
  end = end == text.npos ? text.size() : end + 2;
  output += text.substr(start, end - start);
  return end;
}

// The debug lines of evaluation stay off while the texts of such lines are made.
class WithoutTrace {
 public:
  explicit WithoutTrace(RunContext& ctx) : ctx(ctx), wasOn(ctx.verboseMask & traceBit) { ctx.verboseMask &= ~traceBit; }
  ~WithoutTrace() { ctx.verboseMask |= wasOn; }

 private:
  static constexpr uint32_t traceBit = 0x40;
  RunContext& ctx;
  uint32_t wasOn;
};

std::string ExpandApart(RunContext& ctx, std::string_view text, Origin origin, ConfigNode* source = nullptr) {
  std::string output;
  // Without a tree, at the very start and end of the program, there is nothing to refer to.
  if (FindSpecial(text, 0) == text.size() || !ctx.processState.root) return output = text;
  SeparateFlow flow(ctx);
  WithoutTrace silence(ctx);
  Expansion(ctx, output, origin, text, source).Run();
  return output;
}

// The node that the script prints: "print(templates.head)", "print(@'templates.head')". Null for other texts.
ConfigNode* GetPrintedNode(Call& call) {
  static const NodeKind* const nodeValue = FindNodeKind("node_value");
  const ParseNode& message = *call.node.arguments[0];
  if (message.kind == nodeValue) return Call(call.ctx, message).Node(0);
  return message.run == VariableValue ? ResolveVariableTarget(call.ctx, *message.arguments[0], false) : nullptr;
}

// "expand" and "print". Text that the script spells out, or that comes with the installation, may do what the script
// may do.
Value ExpandArgument(Call& call) {
  RunContext& ctx = call.ctx;
  CheckStackDepth(ctx);
  ConfigNode* node = GetPrintedNode(call);
  const Value message = node ? Value::Of(ctx, node) : call.Argument(0);
  if (!message.IsText()) return message;
  bool isInstalled = node && IsInstalledText(ctx, node);
  std::string output;
  Expansion(ctx, output, call.Constant(0) || isInstalled ? Origin::Author : Origin::Value, message.Text(ctx),
            isInstalled ? node : nullptr)
      .Run();
  if (!Interpreter(ctx).joinsTemplateText) return output;
  // The text around it will be expanded; what was expanded once must come out of that as it is.
  return EscapeDollars(output);
}

const BuiltinFamily family{{"expand", ExpandArgument}};

const bool hookRegistered = [] {
  hooks.expandText = ExpandText;
  return true;
}();

}  // namespace

std::string ExpandText(RunContext& ctx, std::string_view text) {
  return ExpandApart(ctx, text, Origin::Program);
}

std::string ExpandTemplate(RunContext& ctx, std::string_view text) {
  return ExpandApart(ctx, text, Origin::Author);
}

std::string ExpandTemplate(RunContext& ctx, ConfigNode* node) {
  Restore parent(Interpreter(ctx).codeParent, node->GetParent());
  return ExpandApart(ctx, std::string(node->GetText(ctx)), Origin::Author, node);
}

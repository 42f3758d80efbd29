// Template text: references and embedded statements give way to their values.

#include <optional>
#include <unordered_map>

#include "config/node_access.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "foundation/errors.h"
#include "foundation/hooks.h"
#include "script/interp/evaluate.h"
#include "script/interp/interpreter.h"
#include "script/interp/variables.h"

namespace {

// Texts that insert one another are followed this deep; what lies deeper is shown as it stands.
constexpr int maximumDepth = 100;

bool IsNameCharacter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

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

// Expands one text. What a reference or embedded statements give is expanded in turn, on its own, and
// then stands: it is not read again together with the text around it.
class Expansion {
 public:
  Expansion(RunContext& ctx, std::string& output, Origin origin) : ctx(ctx), output(output), origin(origin) {}

  void Expand(std::string_view text, ConfigNode* source);

 private:
  // These return the position behind what they have replaced.
  size_t InsertReference(std::string_view text, size_t start, ConfigNode* source);
  size_t InsertStatements(std::string_view text, size_t start, ConfigNode* source);
  size_t RunStatements(std::string_view text, size_t start, ConfigNode* source);
  // False for what is to be shown as it stands: a name without a meaning in a value, which must not make the text
  // around it fail, and a variable whose own text this is.
  bool InsertVariable(std::string_view name, ConfigNode* source);
  void InsertValue(std::string_view value, Origin valueOrigin, const ConfigNode* valueVariable = nullptr);

  RunContext& ctx;
  std::string& output;
  const Origin origin;
  const Expansion* outer = nullptr;      // of the text that this one was inserted into
  const ConfigNode* variable = nullptr;  // whose value the text is
  int depth = 0;
};

void Expansion::Expand(std::string_view text, ConfigNode* source) {
  std::optional<FrameScope> frame;  // the statements of one text share their variables
  for (size_t position = 0;;) {
    size_t special = FindSpecial(text, position);
    output += text.substr(position, special - position);
    if (special == text.size()) return;
    std::string_view rest = text.substr(special);
    if (rest[0] == '$') {
      position = InsertReference(text, special, source);
    } else if (rest.starts_with("{=")) {
      if (!frame) frame.emplace(ctx, nullptr, nullptr);
      position = InsertStatements(text, special, source);
      if (ctx.nextFlag || ctx.lastFlag || ctx.returnFlag) return;
    } else {
      // A backslash makes the reference or the statements behind it plain text.
      bool isEscape = rest.starts_with("\\$") || rest.starts_with("\\{=");
      output += isEscape ? rest[1] : rest[0];
      position = special + (isEscape ? 2 : 1);
    }
  }
}

size_t Expansion::InsertReference(std::string_view text, size_t start, ConfigNode* source) {
  size_t nameStart = start + 1;
  size_t nameEnd = nameStart;
  size_t end;
  if (nameStart < text.size() && text[nameStart] == '(') {
    nameEnd = text.find(')', ++nameStart);
    if (nameEnd == text.npos && origin != Origin::Value) {
      SetMessageParameter(ctx, "p", text.substr(start + 1));
      RaiseMessage(ctx, "Evaluation error: $lang_messages.ERROR_MISSING_PAREN_TO_END_VAR");
    }
    end = nameEnd + 1;
  } else {
    auto isNameAt = [text](size_t i) { return i < text.size() && IsNameCharacter(text[i]); };
    while (isNameAt(nameEnd) || (nameEnd < text.size() && text[nameEnd] == '.' && isNameAt(nameEnd + 1))) ++nameEnd;
    end = nameEnd;
  }
  bool isLast = start + 1 == text.size();
  if (!isLast && nameEnd != text.npos && InsertVariable(text.substr(nameStart, nameEnd - nameStart), source))
    return end;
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

bool Expansion::InsertVariable(std::string_view name, ConfigNode* source) {
  bool mustExist = origin != Origin::Value;
  if (name.empty()) {
    if (mustExist) output += "(EMPTYVARNAME)";
    return mustExist;
  }
  if (name.find_first_not_of("0123456789") == name.npos) {
    // What an expression has matched is data: nothing in it is evaluated.
    if (!mustExist && !GetLastMatch(ctx).recorded) return false;
    size_t number = 0;
    for (char digit : name) number = std::min<size_t>(10 * number + (digit - '0'), 1'000'000);
    output += GetLastMatch(ctx).Group(ctx, number);
    return true;
  }
  ConfigNode* node = mustExist ? ResolveVariableReference(ctx, name, source) : FindVariable(ctx, name, source);
  if (!node) return false;
  for (const Expansion* e = this; e; e = e->outer) {
    if (e->variable == node) return false;
  }
  InsertValue(node->GetText(ctx), IsInstalledText(ctx, node) ? origin : Origin::Value, node);
  return true;
}

void Expansion::InsertValue(std::string_view value, Origin valueOrigin, const ConfigNode* valueVariable) {
  if (FindSpecial(value, 0) == value.size() || depth >= maximumDepth) {
    output += value;
    return;
  }
  std::string copy(value);  // statements in it may change the variable
  Expansion inner(ctx, output, valueOrigin);
  inner.outer = this;
  inner.variable = valueVariable;
  inner.depth = depth + 1;
  inner.Expand(copy, nullptr);
}

// The statements at the position with the length of their text, "=}" included. Short texts are
// remembered: those in a loop come again and again.
std::pair<std::shared_ptr<const ParseTree>, size_t> Parse(RunContext& ctx, std::string_view text, size_t position,
                                                          ConfigNode* source) {
  constexpr size_t longestRemembered = 1000;
  constexpr size_t mostRemembered = 1000;
  auto& remembered = Interpreter(ctx).embeddedStatements;
  std::string key;
  if (!source && text.size() - position <= longestRemembered) {
    key = text.substr(position);
    auto known = remembered.find(key);
    if (known != remembered.end()) return known->second;
  }
  size_t end = position;
  auto tree = ParseEmbeddedStatements(ctx, text, end, source);
  if (!key.empty()) {
    if (remembered.size() >= mostRemembered) remembered.clear();
    remembered.emplace(std::move(key), std::pair(tree, end - position));
  }
  return {tree, end - position};
}

size_t Expansion::RunStatements(std::string_view text, size_t start, ConfigNode* source) {
  constexpr size_t openingLength = 2;
  InterpreterState& state = Interpreter(ctx);
  Restore harmless(state.harmlessOnly, origin != Origin::Author || state.harmlessOnly);
  auto [tree, length] = Parse(ctx, text, start + openingLength, source);
  std::string value;
  {
    Restore toBeExpanded(state.joinsTemplateText, true);
    AppendValue(ctx, *tree->root, value);
  }
  InsertValue(value, Origin::Value);
  return start + openingLength + length;
}

// Statements that may not act, or that came with a value and mean nothing, are shown as they stand.
size_t Expansion::InsertStatements(std::string_view text, size_t start, ConfigNode* source) {
  size_t outputLength = output.size();
  try {
    Restore unreported(ctx.handlingError, ctx.handlingError || origin == Origin::Value);
    return RunStatements(text, start, source);
  } catch (const RefusedCall&) {
  } catch (const sstring&) {
    if (origin != Origin::Value) throw;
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
  Expansion(ctx, output, origin).Expand(text, source);
  return output;
}

// "expand" and "print". Text that the script spells out may do what the script may do.
Value ExpandArgument(Call& call) {
  const Value& message = call.Argument(0);
  if (!message.IsText()) return message;
  std::string output;
  Origin origin = call.Constant(0) ? Origin::Author : Origin::Value;
  Expansion(call.ctx, output, origin).Expand(message.Text(call.ctx), nullptr);
  if (!Interpreter(call.ctx).joinsTemplateText) return output;
  // The text around it will be expanded; what was expanded once must come out of that as it is.
  return EscapeDollars(call.ctx, output.c_str());
}

const BuiltinFamily family{{"expand", ExpandArgument}};

const bool hookRegistered = [] {
  hooks.expandText = [](RunContext& ctx, const char* text) { return sstring(ExpandText(ctx, text)); };
  return true;
}();

}  // namespace

std::string ExpandText(RunContext& ctx, std::string_view text) {
  return ExpandApart(ctx, text, Origin::Program);
}

const char* EvaluateToTempString(RunContext& ctx, std::string_view text) {
  return text.empty() ? "" : CopyToTempString(ctx, ExpandText(ctx, text));
}

std::string ExpandTemplate(RunContext& ctx, std::string_view text) {
  return ExpandApart(ctx, text, Origin::Author);
}

std::string ExpandTemplate(RunContext& ctx, ConfigNode* node) {
  Restore parent(Interpreter(ctx).codeParent, node->GetParent());
  return ExpandApart(ctx, std::string(node->GetText(ctx)), Origin::Author, node);
}

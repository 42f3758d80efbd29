// Template text: references and embedded statements give way to their values.

#include <optional>
#include <unordered_map>

#include "config/node_access.h"
#include "config/process_state.h"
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

// Expands one text. What a reference or embedded statements give is expanded in turn, on its own, and
// then stands: it is not read again together with the text around it.
class Expansion {
 public:
  // Where the text may not act, built-ins that do are refused. `variable` is the one whose text it is.
  Expansion(RunContext& ctx, std::string& output, bool mayAct, const Expansion* outer = nullptr,
            const ConfigNode* variable = nullptr)
      : ctx(ctx),
        output(output),
        mayAct(mayAct),
        outer(outer),
        variable(variable),
        depth(outer ? outer->depth + 1 : 0) {}

  void Expand(std::string_view text, ConfigNode* source);

 private:
  // Both return the position behind what they have replaced.
  size_t InsertReference(std::string_view text, size_t position, ConfigNode* source);
  size_t InsertStatements(std::string_view text, size_t position, ConfigNode* source);
  void InsertVariable(std::string_view name, ConfigNode* source);
  void InsertValue(std::string_view value, bool valueMayAct, const ConfigNode* valueVariable = nullptr);

  RunContext& ctx;
  std::string& output;
  const bool mayAct;
  const Expansion* const outer;
  const ConfigNode* const variable;
  const int depth;
};

void Expansion::Expand(std::string_view text, ConfigNode* source) {
  std::optional<FrameScope> frame;  // the statements of one text share their variables
  for (size_t position = 0;;) {
    size_t special = FindSpecial(text, position);
    output += text.substr(position, special - position);
    if (special == text.size()) return;
    std::string_view rest = text.substr(special);
    if (rest[0] == '$') {
      position = InsertReference(text, special + 1, source);
    } else if (rest.starts_with("{=")) {
      if (!frame) frame.emplace(ctx, nullptr, nullptr);
      position = InsertStatements(text, special + 2, source);
      if (ctx.nextFlag || ctx.lastFlag || ctx.returnFlag) return;
    } else {
      // A backslash makes the reference or the statements behind it plain text.
      bool isEscape = rest.starts_with("\\$") || rest.starts_with("\\{=");
      output += isEscape ? rest[1] : rest[0];
      position = special + (isEscape ? 2 : 1);
    }
  }
}

size_t Expansion::InsertReference(std::string_view text, size_t position, ConfigNode* source) {
  if (position == text.size()) {
    output += '$';
    return position;
  }
  size_t end = position;
  if (text[position] == '(') {
    end = text.find(')', position);
    if (end == text.npos) {
      SetMessageParameter(ctx, "p", text.substr(position));
      RaiseMessage(ctx, "Evaluation error: $lang_messages.ERROR_MISSING_PAREN_TO_END_VAR");
    }
    InsertVariable(text.substr(position + 1, end - position - 1), source);
    return end + 1;
  }
  auto isNameAt = [text](size_t i) { return i < text.size() && IsNameCharacter(text[i]); };
  while (isNameAt(end) || (end < text.size() && text[end] == '.' && isNameAt(end + 1))) ++end;
  InsertVariable(text.substr(position, end - position), source);
  return end;
}

// Texts that come with the installation may do in an inserted place what they may do in their own.
bool IsInstalledText(RunContext& ctx, const ConfigNode* node) {
  const ProcessState& process = ctx.processState;
  for (; node; node = node->GetParent()) {
    if (node == process.templates || node == process.language || node == process.docs) return true;
  }
  return false;
}

void Expansion::InsertVariable(std::string_view name, ConfigNode* source) {
  if (name.empty()) {
    output += "(EMPTYVARNAME)";
  } else if (name.find_first_not_of("0123456789") == name.npos) {
    // What an expression has matched is data: nothing in it is evaluated.
    size_t number = 0;
    for (char digit : name) number = std::min<size_t>(10 * number + (digit - '0'), 1'000'000);
    output += GetLastMatch(ctx).Group(ctx, number);
  } else {
    ConfigNode* node = ResolveVariableReference(ctx, name, source);
    InsertValue(node->GetText(ctx), mayAct && IsInstalledText(ctx, node), node);
  }
}

void Expansion::InsertValue(std::string_view value, bool valueMayAct, const ConfigNode* valueVariable) {
  bool isPlain = FindSpecial(value, 0) == value.size() || depth >= maximumDepth;
  for (const Expansion* e = this; e && !isPlain && valueVariable; e = e->outer) isPlain = e->variable == valueVariable;
  if (isPlain) {
    output += value;
    return;
  }
  std::string copy(value);  // statements in it may change the variable
  Expansion(ctx, output, valueMayAct, this, valueVariable).Expand(copy, nullptr);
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

size_t Expansion::InsertStatements(std::string_view text, size_t position, ConfigNode* source) {
  auto [tree, length] = Parse(ctx, text, position, source);
  std::string value;
  try {
    Restore harmless(Interpreter(ctx).harmlessOnly, !mayAct || Interpreter(ctx).harmlessOnly);
    AppendValue(ctx, *tree->root, value);
  } catch (const RefusedCall&) {
    output += text.substr(position - 2, length + 2);
    return position + length;
  }
  InsertValue(value, false);
  return position + length;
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

std::string ExpandApart(RunContext& ctx, std::string_view text, bool mayAct, ConfigNode* source = nullptr) {
  std::string output;
  if (FindSpecial(text, 0) == text.size()) return output = text;
  SeparateFlow flow(ctx);
  WithoutTrace silence(ctx);
  Expansion(ctx, output, mayAct).Expand(text, source);
  return output;
}

// "expand" and "print". Text that the script spells out may do what the script may do.
Value ExpandArgument(Call& call) {
  const Value& message = call.Argument(0);
  if (!message.IsText()) return message;
  std::string output;
  Expansion(call.ctx, output, call.Constant(0) != nullptr).Expand(message.Text(call.ctx), nullptr);
  return output;
}

const BuiltinFamily family{{"expand", ExpandArgument}};

const bool hookRegistered = [] {
  hooks.expandText = [](RunContext& ctx, const char* text) { return sstring(ExpandText(ctx, text)); };
  return true;
}();

}  // namespace

std::string ExpandText(RunContext& ctx, std::string_view text) {
  return ExpandApart(ctx, text, false);
}

const char* EvaluateToTempString(RunContext& ctx, std::string_view text) {
  return text.empty() ? "" : CopyToTempString(ctx, ExpandText(ctx, text));
}

std::string ExpandTemplate(RunContext& ctx, std::string_view text) {
  return ExpandApart(ctx, text, true);
}

std::string ExpandTemplate(RunContext& ctx, ConfigNode* node) {
  Restore parent(ctx.codeParentNode, node->GetParent());
  return ExpandApart(ctx, std::string(node->GetText(ctx)), true, node);
}

#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "foundation/regexp.h"
#include "script/interp/builtin.h"
#include "script/interp/subroutines.h"

// The last successful match of a regular expression in a script: what $0, $1, ... refer to.
struct LastMatch {
  bool recorded = false;
  std::string subject;
  std::vector<std::pair<int32_t, int32_t>> positions;  // start and end of each group; -1 for one that took no part

  void Record(std::string_view text, const RegexpMatch& match);
  // Raises when nothing has matched yet. A group that took no part, or that there was not, is empty.
  std::string_view Group(RunContext& ctx, size_t number) const;
};
LastMatch& GetLastMatch(RunContext& ctx);

// The local variables of one call of a subroutine, or of one text with embedded statements.
struct Frame {
  const std::string* subroutine = nullptr;  // null for a text
  const ParseNode* call = nullptr;  // what called the subroutine or inserted the text; null when the program did
  size_t firstLocal = 0;            // its variables are the last ones of InterpreterState::locals
  size_t firstVisible = 0;          // a text also sees the variables of the code that it stands in
  uint64_t scope = 0;               // changes whenever a name could mean another variable than before; never reused
};

// What stands between "{=" and "=}" in a text.
struct EmbeddedStatements {
  std::shared_ptr<const ParseTree> tree;
  size_t length;  // of their text, "=}" included
};

struct InterpreterState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Interpreter;
  explicit InterpreterState(RunContext& ctx) : ctx(ctx) {}

  RunContext& ctx;
  std::vector<Frame> frames{1};     // the first one belongs to code outside every subroutine and text
  std::vector<ConfigNode*> locals;  // of all frames
  uint64_t lastScope = 0;
  const Call* innermostCall = nullptr;  // its chain leads through the calls in progress
  ConfigNode* codeParent = nullptr;     // of the node whose text runs: names are also looked up below it
  // Set while text that came out of a substitution runs: it may neither act nor change more than its own variables.
  bool harmlessOnly = false;
  // Set while statements run that stood in an inserted value.
  bool runsValue = false;
  // Set while values are joined to a text that will then be expanded; not for the arguments of built-ins.
  bool joinsTemplateText = false;
  LastMatch lastMatch;
  std::map<std::string, Subroutine, std::less<>> subroutines;
  std::unordered_map<std::string, EmbeddedStatements> embeddedStatements;  // of short texts, by what they say
};

inline InterpreterState& Interpreter(RunContext& ctx) {
  return ctx.State<InterpreterState>();
}

// Evaluates a piece of parsed script. While "next", "last" or "return" is on its way, the result is empty.
Value Evaluate(RunContext& ctx, const ParseNode& node);
// Appends the text of the value: the cheap way to join many parts.
void AppendValue(RunContext& ctx, const ParseNode& node, std::string& text);

// Thrown when a built-in that acts is called from text that may not act; the text is then shown as it stands.
struct RefusedCall {};

// A frame that ends with its scope, however that is left.
class FrameScope {
 public:
  FrameScope(RunContext& ctx, const std::string* subroutine, const ParseNode* call);
  ~FrameScope();
  FrameScope(const FrameScope&) = delete;
  FrameScope& operator=(const FrameScope&) = delete;

 private:
  InterpreterState& state;
};

// Keeps a value for the time of a scope.
template <class T>
class Restore {
 public:
  Restore(T& variable, T newValue) : variable(variable), old(std::exchange(variable, std::move(newValue))) {}
  ~Restore() { variable = std::move(old); }
  Restore(const Restore&) = delete;
  Restore& operator=(const Restore&) = delete;

 private:
  T& variable;
  T old;
};

// Runs code apart from the one in progress: "next", "last" and "return" neither come in nor go out.
class SeparateFlow {
 public:
  explicit SeparateFlow(RunContext& ctx)
      : next(ctx.nextFlag, false), last(ctx.lastFlag, false), returning(ctx.returnFlag, false) {}

 private:
  Restore<bool> next, last, returning;
};

// Raises before nested calls use up the stack of the thread.
void CheckStackDepth(RunContext& ctx);

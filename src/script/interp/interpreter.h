#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/file_lock.h"
#include "base/files.h"
#include "base/regexp.h"
#include "script/interp/builtin.h"
#include "script/interp/handle_table.h"
#include "script/interp/subroutines.h"

// The last successful match of a regular expression in a script: what $0, $1, ... refer to.
struct LastMatch {
  bool recorded = false;
  std::string subject;
  std::vector<std::pair<int32_t, int32_t>> positions;  // start and end of each group; -1 for one that took no part

  void Record(std::string_view text, const RegexpMatch& match);
  // Raises when nothing has matched yet. A group that took no part, or that there was not, is empty.
  std::string_view Group(size_t number) const;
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

struct gdImageStruct;
using ImagePointer = std::unique_ptr<gdImageStruct, void (*)(gdImageStruct*)>;

struct InterpreterState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Interpreter;

  std::vector<Frame> frames{1};     // the first one belongs to code outside every subroutine and text
  std::vector<ConfigNode*> locals;  // of all frames
  uint64_t lastScope = 0;
  const Call* innermostCall = nullptr;  // its chain leads through the calls in progress
  // While a script runs: the interpreter of the same thread whose script waits for it. A page can have a context of its
  // own inside another.
  const InterpreterState* waiting = nullptr;
  ConfigNode* codeParent = nullptr;  // of the node whose text runs: names are also looked up below it
  // Set while statements in a template run: what they give is to be shown. Not for the arguments of built-ins.
  bool fillsTemplate = false;
  LastMatch lastMatch;
  std::map<std::string, Subroutine, std::less<>> subroutines;
  std::unordered_map<std::string, EmbeddedStatements> embeddedStatements;  // of short texts, by what they say
  // What scripts leave open or locked ends with the run or request.
  HandleTable<std::unique_ptr<ScopedFile>> files;
  HandleTable<std::unique_ptr<FileLock>> locks;
  HandleTable<ImagePointer> images;
};

// The one whose script runs in this thread; null while none does.
inline constinit thread_local const InterpreterState* runningInterpreter = nullptr;

inline InterpreterState& Interpreter(RunContext& ctx) {
  return ctx.State<InterpreterState>();
}

// Whether "next", "last" or "return" is on its way.
inline bool IsLeaving(const RunContext& ctx) {
  return ctx.nextFlag || ctx.lastFlag || ctx.returnFlag;
}

// Evaluates a piece of parsed script. While it is left by one of these, the result is empty.
Value Evaluate(RunContext& ctx, const ParseNode& node);
// The joined texts of values. The whole is a template as long as every part is one. In the statements of a template,
// which are there to be shown, a part that is data leaves the others what they are: these are expanded on their own.
class JoinedText {
 public:
  explicit JoinedText(RunContext& ctx) : ctx(ctx), fillsTemplate(Interpreter(ctx).fillsTemplate) {}

  void Append(std::string_view part, TextKind kind);
  // Expands what is left to be expanded, before the next statement changes the variables that it refers to.
  void EndStatement();
  // How many values had a text.
  size_t CountParts() const { return parts; }
  Value Finish();

 private:
  RunContext& ctx;
  const bool fillsTemplate;
  std::string text;
  size_t parts = 0;
  bool isTemplate = true;
  size_t finished = 0;         // so much of the text is not to be expanded
  bool hasReferences = false;  // the rest is
};

// Appends the text of the value: the cheap way to join many parts.
void AppendValue(RunContext& ctx, const ParseNode& node, JoinedText& text);

// What JoinedText::EndStatement does, for a single value.
void EndStatement(RunContext& ctx, Value& value);

// Whether expanding the text could change it.
bool HasReferences(std::string_view text);
// The text of a template in the middle of the statements that it is shown by.
std::string ExpandPart(RunContext& ctx, std::string_view text);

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
void CheckStackDepth();

/*
 * Runs parsed script by walking its tree: a node is a constant or has a function that receives a
 * Call. Joined text gathers in one JoinedText, which tracks what is still template and expands it
 * before a later statement can change the variables. Frames on InterpreterState mark which locals
 * belong to a call; they must end in reverse order, as FrameScope ensures. The same frames supply
 * the script position in error messages.
 */
#include "script/interp/interpreter.h"

#include <pthread.h>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/process_state.h"
#include "script/interp/control_flow.h"
#include "script/interp/variables.h"
#include "script/parser/node_kinds.h"

// The lowest address that nested calls may reach; null before the thread has parsed anything.
static constinit thread_local const char* stackLimit = nullptr;

Value Evaluate(RunContext& ctx, const ParseNode& node) {
  // Comes before the constant check, so that once "next", "last" or "return" is on its way even
  // constants give nothing.
  if (IsLeaving(ctx)) return {};
  if (node.IsConstant()) return node.constant;
  if (__builtin_frame_address(0) < stackLimit) CheckStackDepth();
  Call call(ctx, node);
  return node.run(call);
}

void JoinedText::Append(std::string_view part, TextKind kind) {
  if (part.empty()) return;
  parts++;
  if (kind == TextKind::Template) {
    text += part;
    hasReferences = hasReferences || HasReferences(part);
    return;
  }
  // Data closes the stretch before it: in a template's statements, "$x" followed by data "5" has
  // "$x" expanded now, and `finished` then moves behind the "5", so a "$" within data is never
  // expanded.
  EndStatement();
  text += part;
  finished = text.size();
  isTemplate = false;
}

void JoinedText::EndStatement() {
  if (!fillsTemplate || !hasReferences) return;
  text.replace(finished, text.npos, ExpandPart(ctx, text.substr(finished)));
  finished = text.size();
  // The expanded text may contain data, so the whole may no longer pass as a template that gets
  // expanded again.
  hasReferences = isTemplate = false;
}

Value JoinedText::Finish() {
  // When every part was a template, references stay unexpanded and the result keeps that kind.
  if (!isTemplate) EndStatement();
  return {std::move(text), isTemplate ? TextKind::Template : TextKind::Data};
}

void EndStatement(RunContext& ctx, Value& value) {
  if (!Interpreter(ctx).fillsTemplate || !value.IsText() || value.GetTextKind() == TextKind::Data) return;
  if (const std::string_view text = value.Text(ctx); HasReferences(text)) value = ExpandPart(ctx, text);
}

void AppendValue(RunContext& ctx, const ParseNode& node, JoinedText& text) {
  if (IsLeaving(ctx)) return;
  if (node.IsConstant()) {
    text.Append(node.constant.Text(ctx), node.constant.GetTextKind());
  } else if (node.run == Concatenate) {
    // Nested concatenations append straight to the same text, without a Value for each level.
    for (const ParseNode* part : node.arguments) {
      AppendValue(ctx, *part, text);
      if (node.isSequence) text.EndStatement();
    }
  } else if (node.run == VariableValue) {
    ConfigNode* variable = ResolveVariableTarget(ctx, *node.arguments[0], false);
    text.Append(variable->GetText(), variable->GetTextKind());
  } else {
    const Value value = Evaluate(ctx, node);
    text.Append(value.Text(ctx), value.GetTextKind());
  }
}

FrameScope::FrameScope(RunContext& ctx, const std::string* subroutine, const ParseNode* call)
    : state(Interpreter(ctx)) {
  size_t firstLocal = state.locals.size();
  // With 5 locals, of which the current frame sees those from 3 on, a subroutine gets 5 and 5, a
  // text 5 and 3.
  size_t firstVisible = subroutine ? firstLocal : state.frames.back().firstVisible;
  state.frames.push_back({subroutine, call, firstLocal, firstVisible, ++state.lastScope});
}

FrameScope::~FrameScope() {
  // The frame must still be on the stack here, as it tells where its locals begin.
  for (size_t i = state.locals.size(); i-- > state.frames.back().firstLocal;) DeleteNode(state.locals[i]);
  state.locals.resize(state.frames.back().firstLocal);
  state.frames.pop_back();
}

void LastMatch::Record(std::string_view text, const RegexpMatch& match) {
  positions.resize(match.Count());
  int32_t first = static_cast<int32_t>(match.Start(0)), last = first;
  for (size_t i = 0; i < positions.size(); ++i) {
    auto& [start, end] = positions[i] = {static_cast<int32_t>(match.Start(i)), static_cast<int32_t>(match.End(i))};
    if (start >= 0) first = std::min(first, start);
    last = std::max(last, end);
  }
  // Groups may stand before and behind the match.
  subject = text.substr(first, last - first);
  for (auto& [start, end] : positions) {
    // The -1 of an unused group stays negative, since `first` is at least 0; Group() tests for
    // that.
    start -= first;
    end -= first;
  }
  recorded = true;
}

std::string_view LastMatch::Group(size_t number) const {
  if (!recorded) {
    throw PlainError("Reference to $" + std::to_string(number) + ", but last regular expression did not match");
  }
  if (number >= positions.size() || positions[number].first < 0) return {};
  auto [start, end] = positions[number];
  // The view points into `subject` and holds only until the next Record().
  return std::string_view(subject).substr(start, end - start);
}

LastMatch& GetLastMatch(RunContext& ctx) {
  return Interpreter(ctx).lastMatch;
}

// Leaves room for what raising an error needs.
static const char* FindStackLimit() {
  pthread_attr_t attributes;
  void* start = nullptr;
  size_t size = 0;
  if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
    pthread_attr_getstack(&attributes, &start, &size);
    pthread_attr_destroy(&attributes);
  }
  // The stack grows down towards `start`, so the lowest eighth is kept free: 1 MiB of 8 MiB.
  return static_cast<const char*>(start) + size / 8;
}

void CheckStackDepth() {
  if (!stackLimit) stackLimit = FindStackLimit();
  if (__builtin_frame_address(0) < stackLimit) {  // the address sanitizer keeps locals elsewhere
    throw PlainError("The script calls itself without end, or is nested too deeply");
  }
}

static std::string SubroutineOf(const Frame& frame) {
  return frame.subroutine ? " subroutine " + *frame.subroutine + "()" : "";
}

static std::string Position(const ParseNode& node) {
  return " at " + node.tree->SourcePath() + ":" + std::to_string(node.line);
}

// "in subroutine x() at lib.y:12", and the calls that led there, the latest first.
static std::string DescribeScriptPosition() {
  if (!runningInterpreter) return "";
  const InterpreterState& state = *runningInterpreter;
  std::vector<const Frame*> calls;
  for (const Frame& frame : state.frames) {
    if (frame.call) calls.push_back(&frame);
  }
  std::string text = "\n    Error occurred in Tivlex";
  if (!calls.empty() && calls.back()->subroutine) text += " in" + SubroutineOf(*calls.back());
  text += Position(state.innermostCall->node);
  for (size_t i = calls.size(); i-- > 0;) {
    text += "\n          called from Tivlex";
    // Call i was made from the code of call i - 1, so the name comes from there and the line from
    // call i.
    if (i > 0) text += SubroutineOf(*calls[i - 1]);
    text += Position(*calls[i]->call);
  }
  return text;
}

static const bool isRegistered = [] {
  describeScriptPosition = DescribeScriptPosition;
  return true;
}();

// Reading, declaring and assigning variables.

#include <charconv>

#include "config/config_node.h"
#include "config/process_state.h"
#include "script/interp/control_flow.h"
#include "script/interp/interpreter.h"
#include "script/interp/variables.h"

Value VariableValue(Call& call) {
  return Value::Of(ResolveVariableTarget(call.ctx, *call.node.arguments[0], false));
}

// The number stays 0 when the text does not begin with digits or the number is too large, and
// group 0 is then asked for. Characters after the digits are ignored.
static Value CaptureValue(Call& call) {
  std::string_view text = call.Text(0);
  size_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return GetLastMatch(call.ctx).Group(number);
}

static Value DefineVariable(Call& call) {
  DefineLocalVariable(call.ctx, call.Text(0), FindTypeOfName(call.Text(1)));
  return {};
}

// Nobody asks whether a local variable was modified, since it is never saved.
template <class Change>
static Value ChangeVariable(Call& call, Change change) {
  // The value comes first: its evaluation can run script code that deletes nodes, and a variable
  // looked up before that could be gone when it is changed.
  const Value& value = call.Argument(1);
  ConfigNode* variable = call.Variable(0, true);
  change(variable, value);
  // A variable counts as local when it sits directly under the current context; a change to one
  // elsewhere, even deeper below that context, is marked.
  if (variable->GetParent() != call.ctx.processState.currentContext) variable->MarkModified();
  return {};
}

static Value Set(Call& call) {
  return ChangeVariable(call, [](ConfigNode* variable, const Value& value) { value.AssignTo(variable); });
}

static Value ConcatenateAndSet(Call& call) {
  return ChangeVariable(call, [&call](ConfigNode* variable, const Value& value) {
    // The kind of the text goes along with it, so that the variable learns whether a template or
    // another kind of text was appended.
    variable->AppendToStringValue(value.Text(call.ctx), value.GetTextKind());
  });
}

// The designation of a variable, as a built-in gets it that fills the variable in.
static Value LeftValue(Call& call) {
  return call.Evaluate(0);
}

static const BuiltinFamily assignmentBuiltins{
    {"variable_value", VariableValue},          {"numerical_variable_value", CaptureValue},
    {"define_local_variable", DefineVariable},  {"set", Set},
    {"concatenate_and_set", ConcatenateAndSet}, {"lvalue", LeftValue},
};

#include "app/actions.h"

#include "base/sstring.h"

// Filled while the program is loaded, before main runs, in an order that nobody relies on.
static std::vector<BuiltinAction>& BuiltinActions() {
  static std::vector<BuiltinAction> actions;
  return actions;
}

ActionFamily::ActionFamily(std::initializer_list<BuiltinAction> actions) {
  BuiltinActions().insert(BuiltinActions().end(), actions);
}

const std::vector<BuiltinAction>& GetBuiltinActions() {
  return BuiltinActions();
}

const BuiltinAction* FindBuiltinAction(std::string_view name) {
  for (const BuiltinAction& action : BuiltinActions()) {
    if (action.name == name || HasWord(action.otherNames, name)) return &action;
  }
  return nullptr;
}

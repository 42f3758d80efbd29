#include "app/actions.h"

#include <vector>

// Filled while the program is loaded, before main runs, in an order that nobody relies on.
static std::vector<BuiltinAction>& BuiltinActions() {
  static std::vector<BuiltinAction> actions;
  return actions;
}

ActionFamily::ActionFamily(std::initializer_list<BuiltinAction> actions) {
  BuiltinActions().insert(BuiltinActions().end(), actions);
}

static bool HasWord(std::string_view words, std::string_view word) {
  while (!words.empty()) {
    size_t end = words.find(' ');
    if (words.substr(0, end) == word) return true;
    if (end == std::string_view::npos) return false;
    words.remove_prefix(end + 1);
  }
  return false;
}

const BuiltinAction* FindBuiltinAction(std::string_view name) {
  for (const BuiltinAction& action : BuiltinActions()) {
    if (action.name == name || HasWord(action.otherNames, name)) return &action;
  }
  return nullptr;
}

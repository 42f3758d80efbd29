#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <vector>

class RunContext;

// What an action changes in the database of its profile. Anything but None requires a profile, and
// what was made from the older data (graphs, cached pages and reports) is deleted before the action runs.
enum class DatabaseChange : uint8_t {
  None,
  Adds,      // the graphs are stale
  Rebuilds,  // the cached pages and reports are stale, too
};

// One action that is built into the program: "korvane -a NAME".
struct BuiltinAction {
  std::string_view name;
  std::string_view otherNames;  // abbreviations and names of earlier versions, separated by blanks: "bd createdatabase"
  void (*run)(RunContext& ctx);
  DatabaseChange change = DatabaseChange::None;
  bool usesFilters = false;  // "-f" has a meaning for it
};

// Every family of actions enters its own from its own file, with a variable at file scope:
//
//   static const ActionFamily listingActions({
//       {"list_profiles", "lp", ListProfilesAction},
//   });
class ActionFamily {
 public:
  ActionFamily(std::initializer_list<BuiltinAction> actions);
};

const std::vector<BuiltinAction>& GetBuiltinActions();
// The action of this name or other name, or null.
const BuiltinAction* FindBuiltinAction(std::string_view name);

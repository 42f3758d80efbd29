#pragma once

#include <string>
#include <string_view>

class ConfigNode;
class RunContext;

// What foundation/ and config/ need of later folders. They fill these in at start-up; until then the defaults
// make every operation work, with plainer texts.
struct Hooks {
  // config/: sets the node volatile.<name> to the value, escaped so that it is never evaluated.
  void (*setMessageParameter)(RunContext& ctx, const char* name, std::string_view value) = nullptr;
  // config/: the value of an option of the preferences or the command line; "" when there is none.
  std::string (*readOption)(RunContext& ctx, std::string_view path) = nullptr;
  // config/: the name of the current profile; "" without one.
  std::string (*currentProfileName)(RunContext& ctx) = nullptr;
  // logsource/: the host name that was found for an address, when the profile wants names; else the text itself.
  std::string (*hostNameForDisplay)(RunContext& ctx, std::string_view host) = nullptr;
  // script/: a template with its references and embedded statements replaced; the same for the text of a node.
  std::string (*expandText)(RunContext& ctx, std::string_view text) = nullptr;
  std::string (*expandNode)(RunContext& ctx, ConfigNode* node) = nullptr;
  // script/: "in subroutine x() at node:line, called from ..." for the running script; "" without one.
  std::string (*describeScriptPosition)(RunContext& ctx) = nullptr;
  // script/: runs the routine lib.verify_default_data_existence, which creates data that an installation lacks.
  void (*verifyDefaultData)(RunContext& ctx) = nullptr;
};
extern Hooks hooks;

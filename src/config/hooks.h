#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

class ConfigNode;
class Profile;
class RunContext;
struct XrefGroup;

// Where a folder needs one that comes later, the later one sets a function here: all that there are, and who sets them.
// Static objects do it before main begins, as with built-ins and actions, so that the tests of a folder work without
// those behind it. Whoever calls a hook does without it while it is null.
struct Hooks {
  // net/: the host name that was found for an address, when the profile wants names; else the text itself.
  std::string (*hostNameForDisplay)(RunContext& ctx, std::string_view host) = nullptr;
  // script/: a template with its references and embedded statements replaced; the same for the text of a node.
  std::string (*expandText)(RunContext& ctx, std::string_view text) = nullptr;
  std::string (*expandNode)(ConfigNode* node) = nullptr;
  // database/: deletes the database of a profile, wherever it lies, its files, and its part in jobs.
  void (*deleteProfile)(ConfigNode* profile, const std::function<void()>& deleteFiles) = nullptr;
  // reports/: adds the cross-reference groups by which each report of the profile is answered from totals.
  void (*groupsForReports)(Profile& profile, std::vector<XrefGroup>& groups) = nullptr;
  // app/: runs the routine lib.verify_default_data_existence, which creates data that an installation lacks.
  void (*verifyDefaultData)(RunContext& ctx) = nullptr;
};
extern Hooks hooks;

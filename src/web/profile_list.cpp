// What the page with all profiles shows of each, without reading their files again for every request: a process that
// makes pages remembers what it found, and looks only whether the files have changed.

#include <algorithm>
#include <map>
#include <vector>

#include "base/errors.h"
#include "base/files.h"
#include "base/secrets.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/rights.h"
#include "database/database_status.h"
#include "loading/merging/subprofiles.h"
#include "script/interp/builtin.h"

namespace {

struct Summary {
  std::vector<std::string> files;  // from which it was made
  std::string identity;            // of these files, see GetFileIdentity
  std::vector<std::pair<std::string, std::string>>
      options;  // their paths below the node of the profile, and their values
};

void Flatten(ConfigNode* node, const std::string& path, Summary& summary) {
  for (ConfigNode* part : node->Subnodes()) {
    const std::string partPath = path + part->GetName();
    summary.options.emplace_back(partPath, part->GetText());
    Flatten(part, partPath + ".", summary);
  }
}

// The path, address or command of an entry of "log.source".
std::string DescribeLog(ConfigNode* source) {
  const auto option = [&](const char* name) { return std::string(OptionText(source, name)); };
  if (option("type") == "odbc") return "odbc://" + option("server.dsn") + "/" + option("server.database_name");
  if (option("type") == "command") return option("command");
  std::string server = HideAddressPassword(option("hostname"));
  if (!server.empty() && !option("pathname").starts_with('/')) server += '/';
  return server + option("pathname");
}

// Where the log entries come from.
std::string DescribeSource(const Profile& profile) {
  std::string names;
  const auto add = [&](const std::string& name) { names += (names.empty() ? "" : ", ") + name; };
  if (profile.IsMerged()) {
    for (const Subprofile& subprofile : GetSubprofiles(profile)) add(subprofile.GetName());
  } else if (ConfigNode* sources = profile.GetNode()->GetSubnodeByPath("log.source")) {
    for (ConfigNode* source : sources->Subnodes()) {
      if (!OptionBool(source, "disabled", false)) add(DescribeLog(source));
    }
  }
  return names;
}

Summary MakeSummary(ConfigNode* node) {
  Summary summary{.files = {GetLogAnalysisInfoDirectory() + "profiles/" + node->GetName() + ".cfg"}};
  const OwnedNode result(NewNode(node->GetContext(), nullptr, "summary"));
  try {
    Profile& profile = GetProfile(node);
    for (const char* file : {"outcome.cfg", "removal.outcome.cfg"}) {
      summary.files.push_back(profile.GetDatabaseDirectory() + file);
    }
    summary.files.push_back(profile.GetMainDirectory() + "info.cfg");
    summary.identity = GetFileIdentity(summary.files);
    DescribeDatabase(profile, result.get());
    SetNodeString(result.get(), "label", OptionText(node, "label", node->GetName()));
    SetNodeBool(result.get(), "is_merged", profile.IsMerged());
    SetNodeString(result.get(), "log", DescribeSource(profile));
  } catch (const Error& error) {  // a file that somebody has edited; the other profiles are as good as before
    SetNodeString(result.get(), "label", node->GetName());
    SetNodeString(result.get(), "error", GetErrorText(node->GetContext(), error));
  }
  Flatten(result.get(), "", summary);
  return summary;
}

const Summary& GetSummary(ConfigNode* profile) {
  static std::map<std::string, Summary> known;
  Summary& summary = known[profile->GetName()];
  // Whether a task still runs, no file says.
  const bool isWriting =
      std::ranges::any_of(summary.options, [](const auto& option) { return option.first == "writing_task_id"; });
  if (summary.files.empty() || isWriting || GetFileIdentity(summary.files) != summary.identity) {
    summary = MakeSummary(profile);
  }
  return summary;
}

// get_profile_list('volatile.list') fills the node with a subnode for each profile that the user may see, in the order
// of their labels: its "label", its "log" or the profiles that it merges, and what get_database_info() tells; only
// "label" and "error" when its file cannot be read.
Value GetProfileList(Call& call) {
  RunContext& ctx = call.ctx;
  ConfigNode* list = call.NodeToFill(0);
  list->DeleteAllSubnodes();
  const std::vector<ConfigNode*> profiles = ctx.processState.profiles->Subnodes();
  for (ConfigNode* profile : profiles) {
    const std::string_view name = profile->GetName();
    if (name == "default_profile" || !IsAllowed(ctx, Right::SeeReports, name)) continue;
    ConfigNode* entry = AddSubnode(list, name);
    for (const auto& [path, value] : GetSummary(profile).options) SetNodeString(entry, path, value);
  }
  std::vector<ConfigNode*> order = list->Subnodes();
  std::ranges::stable_sort(order, {}, [](ConfigNode* entry) { return ToLowerASCII(OptionText(entry, "label")); });
  list->ReorderSubnodes(std::move(order));
  return {};
}

// get_subprofile_list('all', 'volatile.list') fills the node with a subnode for each profile of this installation that
// is merged in this one: "state" tells how its last update went, and "label" what it is called, where the user may see
// it.
Value GetSubprofileList(Call& call) {
  RunContext& ctx = call.ctx;
  const std::string name(call.Text(0));
  RequireProfileAllowed(ctx, name);
  ConfigNode* profiles = ctx.processState.profiles;
  ConfigNode* list = call.NodeToFill(1);
  list->DeleteAllSubnodes();
  const Profile& merged = GetProfile(profiles->GetSubnodeByPath(name, IfMissing::Raise));
  if (!merged.IsMerged()) return {};
  for (const Subprofile& subprofile : GetSubprofiles(merged)) {
    ConfigNode* profile = subprofile.IsHere() ? profiles->FindSubnode(subprofile.profile) : nullptr;
    if (!profile) continue;
    ConfigNode* entry = AddSubnode(list, std::to_string(list->GetSubnodeCount()));
    const bool isAllowed = IsAllowed(ctx, Right::SeeReports, subprofile.profile);
    for (const auto& [path, value] : GetSummary(profile).options) {
      if (path == "outcome.state") SetNodeString(entry, "state", value);
      if (path == "label" && isAllowed) SetNodeString(entry, "label", value);
    }
  }
  return {};
}

const BuiltinFamily profileListBuiltins{{"get_profile_list", GetProfileList},
                                        {"get_subprofile_list", GetSubprofileList}};

}  // namespace

/*
 * Writes changed parts of the configuration tree back to disk and removes the files of profiles.
 * Saving follows the modified marks through preferences, schedule and profiles, and clears them
 * for the whole tree only at the end, so an error on the way leaves that step undone. Profiles are
 * written under a lock of their own, the other two through SaveToFile.
 */
#include "config/node_saving.h"

#include <string_view>

#include "base/directories.h"
#include "base/file_lock.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "config/cfg_files.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/node_access.h"
#include "config/permissions.h"
#include "config/process_state.h"
#include "config/web_text.h"

namespace {

void SaveProfile(RunContext& ctx, ConfigNode* profile) {
  const sstring path = profile->GetFilePath(ctx);  // refuses a name that leads elsewhere
  const sstring& installation = GetLogAnalysisInfoDirectory();
  // A profile that was marked without being used is read now: who holds its lock cannot read it.
  profile->GetSubnodeCount(ctx);
  CreateDirectoryPath(installation + "Locks");
  CreateDirectoryPath(installation + "profiles", true,
                      PermissionsOption(profile->GetContext(), "security.profiles_directory_permissions"));
  // The lock goes by the profile's name, so saving one profile does not hold up another.
  FileLock lock(installation + "Locks/profile_" + profile->GetName() + ".lock");
  WriteConfigFile(ctx, profile, path);
}

// Empties the setting only if it holds exactly this value. A missing group or node is left
// missing.
void ClearIfValueIs(RunContext& ctx, ConfigNode* group, const char* name, std::string_view value) {
  ConfigNode* node = group ? group->FindSubnode(ctx, name) : nullptr;
  if (node && node->GetText(ctx) == value) node->SetStringValue(ctx, "");
}

}  // namespace

void ConfigNode::SaveToFile(RunContext& ctx) {
  if (file == NodeFile::ValueFile && GetSubnodeCount(ctx) == 0) {
    // Its file takes precedence over one with subnodes.
    const bool isData = GetTextKind(ctx) == TextKind::Data;
    // Only data has its braces and dollar signs escaped; a template is written as it stands, as
    // they are part of its meaning.
    WriteStringToFile(isData ? EscapeBracesAndDollar(GetText(ctx)) : GetText(ctx), GetValueFilePath(ctx));
    return;
  }
  sstring path = GetFilePath(ctx);
  std::string text = GetTextForFile(ctx, this, path) + "\n";
  CreateParentDirectories(path);
  WriteStringToFile(text, path);
}

void SaveModifiedNodes(RunContext& ctx) {
  ProcessState& state = ctx.processState;
  if (state.preferences->IsModified()) state.preferences->SaveToFile(ctx);
  if (state.schedule->IsModified()) {
    // A copy of the list, because DeleteSubnode changes the original during the loop.
    std::vector<ConfigNode*> entries = state.schedule->Subnodes(ctx);
    for (ConfigNode* entry : entries) {
      ConfigNode* mark = entry->FindSubnode(ctx, "delete_this_node_before_saving");
      if (mark && mark->GetBoolValue(ctx)) state.schedule->DeleteSubnode(ctx, entry);
    }
    state.schedule->SaveToFile(ctx);
  }
  if (state.profiles->IsModified()) {
    for (ConfigNode* profile : state.profiles->Subnodes(ctx)) {
      if (profile->IsModified()) SaveProfile(ctx, profile);
    }
  }
  state.root->ClearModified(true);
}

void DeleteProfileFile(RunContext& ctx, ConfigNode* profile) {
  ProcessState& state = profile->GetContext().processState;
  const char* name = profile->GetName();
  // Taken before anything is changed, so a refused name leaves the current profile and the
  // settings as they were.
  sstring file = profile->GetFilePath(ctx);  // refuses a name that leads elsewhere
  if (state.profile == profile) state.profile = nullptr;
  ClearIfValueIs(ctx, state.internal, "profile_name", name);
  ClearIfValueIs(ctx, state.internal, "config", name);
  ClearIfValueIs(ctx, state.commandLine, "profile", name);
  DeleteFileRetry(file);
}

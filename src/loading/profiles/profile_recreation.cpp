#include "base/debug_output.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/node_files.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "loading/profiles/own_entries.h"
#include "loading/profiles/profile_creation.h"

// The answers do not repeat what the profile itself knows: its log sources and its database server.
static void AddAnswer(ConfigNode* answers, const char* path, ConfigNode* value) {
  if (!value || answers->HasSubnode(path)) return;
  ConfigNode* answer = answers->GetSubnodeByPath(path, IfMissing::Create);
  for (ConfigNode* subnode : value->Subnodes()) answer->InsertSubnode(subnode->Clone());
}

// The line that tells what has become of the profile. Many profiles can be made anew at once.
static void Tell(RunContext& ctx, std::string_view profile, const OwnEntries& own, const std::string& changedOptions,
                 const std::string& formerFile) {
  const std::pair<const char*, std::string_view> parts[] = {
      {"$lang_admin.log.recreate_profile_done", profile},
      {"$lang_admin.log.recreate_profile_kept", own.kept},
      {"$lang_admin.log.recreate_profile_replaced", own.replaced},
      {"$lang_admin.log.recreate_profile_former", formerFile},
      {"$lang_admin.log.recreate_profile_defaults", changedOptions}};
  std::string line;
  for (const auto& [message, entries] : parts) {
    if (!entries.empty()) line += (line.empty() ? "" : " ") + GetMessageText(ctx, message, {entries});
  }
  OutputStream() << line << std::endl;
}

static void RecreateProfile(RunContext& ctx, ConfigNode* profile) {
  ProcessState& state = ctx.processState;
  ConfigNode* kept = profile->FindSubnode("create_profile_wizard_info");
  if (!kept) {
    throw Error(
        "This profile does not have a create_profile_wizard_info section; it must have been created by an "
        "earlier version of $PRODUCT_NAME, and cannot be recreated automatically.  Delete the profile and "
        "create it again from the web interface to recreate it");
  }
  OwnedNode answers(kept->Clone());
  AddAnswer(answers.get(), "log_source", profile->GetSubnodeByPath("log.source"));
  AddAnswer(answers.get(), "database.server", profile->GetSubnodeByPath("database.options.server"));

  // Nobody has noted all that people have changed there: what is replaced may be the work of a person.
  const sstring file = profile->GetFilePath();
  sstring formerFile = GetFormerFile(profile);
  // The file of the old profile is replaced only when the new one is complete.
  state.profiles->DetachSubnode(profile);
  state.profile = nullptr;
  OwnEntries own;
  std::string changedOptions;
  try {
    CreateProfile(ctx, profile->GetName(), answers.get(), [&](ConfigNode* newProfile) {
      own = KeepOwnEntries(profile, newProfile);
      KeepSettings(profile, newProfile);
      if (ToConfigText(profile) == ToConfigText(newProfile)) return formerFile.clear();
      CopyFile(file, formerFile, false);
      changedOptions = ListChangedOptions(profile, newProfile);
    });
  } catch (...) {
    state.profiles->InsertSubnode(profile, nullptr, nullptr, false);
    state.profile = profile;
    throw;
  }
  Tell(ctx, profile->GetName(), own, changedOptions, formerFile);
  DeleteNode(profile);
}

void RecreateProfileAction(RunContext& ctx) {
  ConfigNode* profile = ctx.processState.profile;
  if (!profile) throw Error("$lang_messages.ERROR_NO_PROFILE_SPECIFIED");
  const FileLock lock(GetSettingsLockPath(profile->GetName()));
  if (profile->IsFromFile()) profile->Unload();  // somebody may have saved settings until now
  if (GetProfile(profile).IsMerged()) {
    const Error refusal("$lang_messages.ERROR_MERGED_RECREATED", {profile->GetName()});
    if (!OptionBool(ctx.processState.volatileNode, "is_one_of_several", false)) throw refusal;
    OutputStream() << GetErrorText(ctx, refusal) << std::endl;  // it was not chosen by its name
    return;
  }
  try {
    RecreateProfile(ctx, profile);
  } catch (const Error& error) {
    throw Error("$lang_messages.ERROR_PROFILE_NOT_RECREATED", {profile->GetName(), GetErrorText(ctx, error)});
  }
}

#include "base/debug_output.h"
#include "base/errors.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "loading/profiles/own_entries.h"
#include "loading/profiles/profile_creation.h"

// The answers do not repeat what the profile itself knows: its log sources and its database server.
static void AddAnswer(RunContext& ctx, ConfigNode* answers, const char* path, ConfigNode* value) {
  if (!value || answers->HasSubnode(ctx, path)) return;
  ConfigNode* answer = answers->GetSubnodeByPath(ctx, path, IfMissing::Create);
  for (ConfigNode* subnode : value->Subnodes(ctx)) answer->InsertSubnode(ctx, subnode->Clone(ctx));
}

static void Tell(RunContext& ctx, const char* message, const std::string& entries) {
  if (!entries.empty()) OutputStream() << GetMessageText(ctx, message, {entries}) << std::endl;
}

void RecreateProfileAction(RunContext& ctx) {
  ProcessState& state = ctx.processState;
  ConfigNode* profile = state.profile;
  if (!profile) throw Error("$lang_messages.ERROR_NO_PROFILE_SPECIFIED");
  ConfigNode* kept = profile->FindSubnode(ctx, "create_profile_wizard_info");
  if (!kept) {
    throw Error(
        "This profile does not have a create_profile_wizard_info section; it must have been created by an "
        "earlier version of $PRODUCT_NAME, and cannot be recreated automatically.  Delete the profile and "
        "create it again from the web interface to recreate it");
  }
  OwnedNode answers(ctx, kept->Clone(ctx));
  AddAnswer(ctx, answers.get(), "log_source", profile->GetSubnodeByPath(ctx, "log.source"));
  AddAnswer(ctx, answers.get(), "database.server", profile->GetSubnodeByPath(ctx, "database.options.server"));

  // The file of the old profile is replaced only when the new one is complete.
  state.profiles->DetachSubnode(ctx, profile);
  state.profile = nullptr;
  OwnEntries own;
  try {
    CreateProfile(ctx, profile->GetName(), answers.get(),
                  [&](ConfigNode* newProfile) { own = KeepOwnEntries(ctx, profile, newProfile); });
  } catch (...) {
    state.profiles->InsertSubnode(ctx, profile, nullptr, nullptr, false);
    state.profile = profile;
    throw;
  }
  DeleteNode(ctx, profile);
  Tell(ctx, "$lang_admin.log.recreate_profile_kept", own.kept);
  Tell(ctx, "$lang_admin.log.recreate_profile_replaced", own.replaced);
}

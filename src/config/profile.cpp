#include "config/profile.h"

#include <atomic>
#include <unordered_map>
#include <vector>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/installation.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/process_state.h"

namespace {

struct ProfilesState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Fields;

  std::unordered_map<ConfigNode*, std::unique_ptr<Profile>> profiles;
  std::vector<std::unique_ptr<Profile>> deleted;  // somebody may still hold them
};

}  // namespace

Profile::Profile(ConfigNode* node) : node(node), lifetime(node), databaseInfo(*this) {}

RunContext& Profile::GetContext() const {
  return node->GetContext();
}

std::string_view Profile::GetName() const {
  return node->GetName();
}

uint64_t Profile::GetStamp() const {
  return node->GetModificationStamp();
}

size_t Profile::CountTypes() {
  static std::atomic<size_t> number{0};
  return number++;
}

void Profile::CheckIsAlive() const {
  if (!IsAlive()) throw PlainError("The profile was deleted while it was in use");
}

bool Profile::IsMerged() const {
  return node->GetSubnodeByPath("database.meta") != nullptr;
}

ConfigNode* Profile::FindOption(std::string_view path) const {
  return ::FindOption(GetContext(), node, path);
}

std::string_view Profile::GetOption(std::string_view path, std::string_view whenMissing) const {
  ConfigNode* option = FindOption(path);
  return option ? option->GetText() : whenMissing;
}

bool Profile::GetOptionBool(std::string_view path, bool whenMissing) const {
  ConfigNode* option = FindOption(path);
  return option ? option->GetBoolValue() : whenMissing;
}

int32_t Profile::GetOptionInt(std::string_view path, int32_t whenMissing) const {
  ConfigNode* option = FindOption(path);
  return option ? option->GetIntValue() : whenMissing;
}

const LogFieldSet& Profile::GetLogFields() {
  return Prepared<LogFieldSet>();
}

const DatabaseFieldSet& Profile::GetDatabaseFields() {
  return Prepared<DatabaseFieldSet>();
}

std::string Profile::GetDatabaseDirectory() const {
  std::string directory(OptionText(node, "database.options.server.database_directory"));
  if (directory.empty()) {
    directory = GetLogAnalysisInfoDirectory();
    directory.append("Databases/").append(GetName());
  }
  if (!directory.ends_with('/')) directory += '/';
  return directory;
}

std::string Profile::GetMainDirectory() const {
  return GetDatabaseDirectory() + "main/";
}

Profile& GetProfile(ConfigNode* node) {
  ProfilesState& state = node->GetContext().State<ProfilesState>();
  auto& profile = state.profiles[node];
  // The place of a deleted node may serve a new one.
  if (profile && !profile->IsAlive()) state.deleted.push_back(std::move(profile));
  if (!profile) profile = std::make_unique<Profile>(node);
  return *profile;
}

Profile* FindCurrentProfile(RunContext& ctx) {
  ConfigNode* node = ctx.processState.profile;
  return node ? &GetProfile(node) : nullptr;
}

bool IsProfileName(std::string_view name) {
  constexpr const char* fitting = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-";
  return !name.empty() && name.find_first_not_of(fitting) == name.npos;
}

Profile& GetCurrentProfile(RunContext& ctx) {
  if (!ctx.processState.profile) throw PlainError("Please specify the profile with '-p profilename'");
  return GetProfile(ctx.processState.profile);
}

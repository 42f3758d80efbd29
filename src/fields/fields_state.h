#pragma once

#include <memory>

#include "config/config_node.h"
#include "config/process_state.h"
#include "fields/database_fields.h"
#include "fields/database_info.h"
#include "fields/log_fields.h"
#include "foundation/errors.h"

// A set of definitions that follows the current profile: found again when the profile changes.
template <class Set>
class SetOfProfile {
 public:
  explicit SetOfProfile(const char* path) : path(path) {}

  Set& Get(RunContext& ctx) {
    ConfigNode* current = ctx.processState.profile;
    if (!set || current != profile || current->GetModificationStamp() != profileStamp) Find(ctx, current);
    set->RefreshIfStale(ctx);
    return *set;
  }

 private:
  void Find(RunContext& ctx, ConfigNode* current) {
    ConfigNode* node = current ? current->GetSubnodeByPath(ctx, path) : nullptr;
    if (!node) RaiseText(ctx, std::string("Can't find node ") + path);
    if (!set || set->node != node) set = std::make_unique<Set>(node);
    profile = current;
    profileStamp = current->GetModificationStamp();
  }

  const char* path;
  std::unique_ptr<Set> set;
  ConfigNode* profile = nullptr;
  uint64_t profileStamp = 0;  // of the profile when the set's node was looked up
};

struct FieldsState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Fields;
  explicit FieldsState(RunContext&) {}

  SetOfProfile<LogFieldSet> logFields{"log.fields"};
  SetOfProfile<DatabaseFieldSet> databaseFields{"database.fields"};
  DatabaseInfo databaseInfo;
};

// Puts the definitions in the order of the nodes. A node keeps its definition object, and those of
// nodes that are gone stay readable for whoever still holds them.
template <class Def>
void FollowNodes(RunContext& ctx, ConfigNode* parent, std::vector<std::unique_ptr<Def>>& defs,
                 std::vector<std::unique_ptr<Def>>& retired) {
  std::unordered_map<ConfigNode*, std::unique_ptr<Def>> known;
  for (auto& def : defs) known[def->GetNode()] = std::move(def);
  defs.clear();
  for (ConfigNode* node : parent->Subnodes(ctx)) {
    auto& def = known[node];
    defs.push_back(def ? std::move(def) : std::make_unique<Def>(node));
  }
  for (auto& [node, def] : known) {
    if (def) retired.push_back(std::move(def));
  }
  for (auto& def : defs) def->Load(ctx);
}

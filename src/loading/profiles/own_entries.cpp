#include "loading/profiles/own_entries.h"

#include "config/cfg_writer.h"
#include "config/node_access.h"

namespace {

struct Group {
  const char* path;
  bool isForUsers;  // who change what they find there, too
};
constexpr Group groups[] = {{"log.fields", false},
                            {"log.filters", true},
                            {"database.fields", false},
                            {"database.cross_reference_groups", false},
                            {"statistics.reports.overview.report_elements", false},
                            {"statistics.reports", true}};  // behind its parts, with which it may be as it was

std::string GetNotePath(const Group& group) {
  return std::string("create_profile_wizard_info.first_entries.") + group.path;
}

void AddToList(std::string& list, const Group& group, ConfigNode* entry) {
  list += (list.empty() ? "" : ", ") + std::string(group.path) + "." + entry->GetName();
}

}  // namespace

void NoteFirstEntries(RunContext& ctx, ConfigNode* profile) {
  for (const Group& group : groups) {
    ConfigNode* entries = profile->GetSubnodeByPath(ctx, group.path);
    if (!entries) continue;
    std::string names;
    for (ConfigNode* entry : entries->Subnodes(ctx))
      names += (names.empty() ? "" : " ") + std::string(entry->GetName());
    SetNodeString(ctx, profile, GetNotePath(group), names);
  }
}

OwnEntries KeepOwnEntries(RunContext& ctx, ConfigNode* oldProfile, ConfigNode* newProfile) {
  OwnEntries own;
  for (const Group& group : groups) {
    ConfigNode* entries = oldProfile->GetSubnodeByPath(ctx, group.path);
    if (!entries) continue;
    ConfigNode* newEntries = newProfile->GetSubnodeByPath(ctx, group.path, IfMissing::Create);
    const std::string firstEntries(OptionText(ctx, oldProfile, GetNotePath(group)));
    ConfigNode* previous = nullptr;
    for (ConfigNode* entry : entries->Subnodes(ctx)) {
      ConfigNode* newEntry = newEntries->FindSubnode(ctx, entry->GetName());
      if (newEntry) {
        if (group.isForUsers && ToConfigText(ctx, entry) != ToConfigText(ctx, newEntry)) {
          AddToList(own.replaced, group, entry);
        }
      } else if (!HasWord(firstEntries, entry->GetName())) {
        newEntry = entry->Clone(ctx);
        ConfigNode* first = previous || newEntries->Subnodes(ctx).empty() ? nullptr : newEntries->Subnodes(ctx)[0];
        newEntries->InsertSubnode(ctx, newEntry, first, previous);
        AddToList(own.kept, group, entry);
      }
      if (newEntry) previous = newEntry;
    }
  }
  return own;
}

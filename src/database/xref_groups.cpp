/*
 * Turns the cross-reference groups of a profile into lists of field numbers with a few flags. Load
 * reads them in the order of the profile and then lets a hook work on the list, and
 * GetXrefGroupCount and GetXrefGroup look into the list that the profile keeps prepared.
 */
#include "database/xref_groups.h"

#include <algorithm>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/hooks.h"
#include "config/node_access.h"
#include "config/profile.h"

namespace {

struct XrefGroups {
  void Load(Profile& profile);
  std::vector<XrefGroup> groups;
};

XrefGroup ReadGroup(ConfigNode* node, const DatabaseFieldSet& fields, size_t index) {
  XrefGroup group{.id = std::to_string(index),
                  .disabled = OptionBool(node, "disabled", false),
                  .aggregated = !OptionBool(node, "use_flat_table", false)};
  // A group without this node gets an empty one, and so ends up disabled below instead of failing.
  ConfigNode* members = node->GetSubnodeByPath("fields", IfMissing::Create);
  for (ConfigNode* member : members->Subnodes()) {
    int number = fields.FindField(member->GetName());
    if (number == -1) throw Error("$lang_messages.ERROR_UNKNOWN_DBFIELD_IN_XREF_GROUP", {member->GetName()});
    if (fields.IsSessionField(number)) continue;
    const DatabaseFieldDef& field = fields.GetField(number);
    // A number that is not added up is a key without a hierarchy, as these are made for String
    // fields only. A table with levels would need one for each key, so this overrules the option.
    if (field.GetType() == DatabaseFieldType::Int && field.GetAggregation() == Aggregation::None)
      group.aggregated = false;
    group.fields.push_back(number);
  }
  // This also happens to a group that names nothing but session fields.
  if (group.fields.empty()) group.disabled = true;
  return group;
}

void XrefGroups::Load(Profile& profile) {
  groups.clear();
  ConfigNode* node = profile.GetNode()->GetSubnodeByPath("database.cross_reference_groups");
  // Disabled groups stay in the list, so the index that becomes the id, and with it the file
  // names, does not shift when a group is switched off.
  for (ConfigNode* group : node ? node->Subnodes() : std::vector<ConfigNode*>())
    groups.push_back(ReadGroup(group, profile.GetDatabaseFields(), groups.size()));
  if (hooks.groupsForReports) hooks.groupsForReports(profile, groups);
}

}  // namespace

bool XrefGroup::Contains(int databaseField) const {
  return std::ranges::find(fields, databaseField) != fields.end();
}

std::string XrefGroup::Describe(const DatabaseFieldSet& databaseFields) const {
  std::string keys;
  for (int number : fields) {
    const DatabaseFieldDef& field = databaseFields.GetField(number);
    if (field.GetType() == DatabaseFieldType::String) keys.append(keys.empty() ? "" : " x ").append(field.GetName());
  }
  return "(" + id + ": " + keys + ")";
}

size_t GetXrefGroupCount(Profile& profile) {
  return profile.Prepared<XrefGroups>().groups.size();
}

const XrefGroup& GetXrefGroup(Profile& profile, size_t index) {
  // The index must be below GetXrefGroupCount, and the reference is good only until the groups are
  // loaded again.
  return profile.Prepared<XrefGroups>().groups[index];
}

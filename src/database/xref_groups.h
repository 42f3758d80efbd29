#pragma once

#include <string>
#include <string_view>
#include <vector>

class DatabaseFieldSet;
class Profile;
class RunContext;

// A cross-reference group: database fields whose totals are kept ready in a table. The profile describes them under
// "database.cross_reference_groups".
struct XrefGroup {
  size_t index = 0;  // among the groups
  std::string name;
  std::string label;
  bool disabled = false;
  bool aggregated = true;   // the table has the totals of all levels of its keys
  std::vector<int> fields;  // database fields, without those of sessions, which have a table of their own

  bool Contains(int databaseField) const;
};

size_t GetXrefGroupCount(RunContext& ctx, Profile& profile);
const XrefGroup& GetXrefGroup(RunContext& ctx, Profile& profile, size_t index);

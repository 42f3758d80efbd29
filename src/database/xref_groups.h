#pragma once

#include <string>
#include <string_view>
#include <vector>

class DatabaseFieldSet;
class Profile;

// A cross-reference group: database fields whose totals are kept ready in a table. The profile describes them under
// "database.cross_reference_groups". Where the log entries are many or lie on a server, the reports of the profile add
// groups of their own, so that they need no entries: see reports/report_groups.cpp.
struct XrefGroup {
  std::string id;  // in the names of its files: its number in the profile, or the fields of a group for reports
  bool disabled = false;
  bool isForReports = false;   // and not described by the profile
  bool aggregated = true;      // the table has the totals of all levels of its keys
  bool countsEntries = false;  // the table also has the number of log entries
  std::vector<int> fields;     // database fields, without those of sessions, which have a table of their own

  bool Contains(int databaseField) const;
  // For people: "(3: page x hostname)".
  std::string Describe(const DatabaseFieldSet& databaseFields) const;
};

size_t GetXrefGroupCount(Profile& profile);
const XrefGroup& GetXrefGroup(Profile& profile, size_t index);

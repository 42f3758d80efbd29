#include <algorithm>
#include <set>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/database_fields.h"
#include "config/hooks.h"
#include "config/profile.h"
#include "database/xref_groups.h"
#include "reports/filter_condition.h"
#include "reports/report_definition.h"
#include "reports/report_view.h"

namespace {

using Fields = std::set<int>;  // of the database

class GroupsForReports {
 public:
  GroupsForReports(Profile& profile, std::vector<XrefGroup>& groups)
      : profile(profile), fields(profile.GetDatabaseFields()), groups(groups) {}

  void AddFor(ConfigNode* node) {
    const ReportDefinition report(profile, node);
    // For its totals and its graph, which shows the hours of a few days.
    AddGroup({fields.Numbers().hourOfDay}, {report.filters}, false);
    for (const ReportElement& element : report.elements) {
      Fields items;
      for (const ReportColumn& column : element.columns) {
        if (column.isItem) items.insert(column.field);
      }
      if (element.type == "table") AddGroup(items, {report.filters, element.filters}, false);
      if (element.type == "log_detail") AddGroup({}, {report.filters, element.filters}, true);
    }
  }

 private:
  static void AddFilteredFields(const FilterCondition& filter, Fields& keys) {
    keys.insert(filter.field);
    for (const FilterCondition& part : filter.parts) AddFilteredFields(part, keys);
  }

  void AddGroup(Fields keys, const std::vector<std::string>& filters, bool countsEntries) {
    AddFilteredFields(MakeFilter(profile, {}, filters), keys);
    keys.insert(fields.Numbers().dateTime);
    keys.erase(-1);
    constexpr size_t mostKeys = 3;  // with more there are nearly as many combinations as entries
    auto isNumber = [&](int field) { return fields.GetField(field).GetAggregation() != Aggregation::None; };
    auto isOther = [&](int field) { return isNumber(field) || fields.IsSessionField(field); };
    if (keys.size() > mostKeys || std::ranges::any_of(keys, isOther)) return;

    XrefGroup group{.isForReports = true, .aggregated = false, .countsEntries = true};
    for (int key : keys) group.id += std::string("_") + fields.GetField(key).GetName();
    group.fields.assign(keys.begin(), keys.end());
    for (int field = 0; field < static_cast<int>(fields.GetNumFields()); field++) {
      if (isNumber(field) && !fields.IsSessionField(field)) group.fields.push_back(field);
    }
    auto hasAll = [&](const XrefGroup& other) {
      return !other.disabled && other.countsEntries >= countsEntries &&
             std::ranges::all_of(group.fields, [&](int field) { return other.Contains(field); });
    };
    if (std::ranges::none_of(groups, hasAll)) groups.push_back(std::move(group));
  }

  Profile& profile;
  const DatabaseFieldSet& fields;
  std::vector<XrefGroup>& groups;
};

}  // namespace

// Adds the cross-reference groups that the reports of the profile lack: with them, each report as the profile describes
// it is answered from tables of totals, also for some days alone, and a table also inside one of its items. Reading 20
// million log entries takes half a second; on a server 20, and it can be away.
static void AddGroupsForReports(Profile& profile, std::vector<XrefGroup>& groups) {
  ConfigNode* reports = profile.GetNode()->GetSubnodeByPath("statistics.reports");
  if (!reports) return;
  GroupsForReports forReports(profile, groups);
  for (ConfigNode* report : reports->Subnodes()) {
    try {
      forReports.AddFor(report);
    } catch (const Error&) {  // Whoever opens it is told what it names that does not exist.
    }
  }
}

static const bool hooksRegistered = [] {
  hooks.groupsForReports = AddGroupsForReports;
  return true;
}();

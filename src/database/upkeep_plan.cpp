/*
 * Gathers from the profile and the fields of a database what its derived tables are made from: the
 * hierarchies, the cross-reference tables and the source of the sessions. The constructor of
 * UpkeepPlan resolves field numbers to column names, table names and mark names once, so that
 * later work needs only these values and the files. GetHierarchyJobs turns the hierarchies into
 * jobs, which must be done before the cross-reference tables are updated, since tables with levels
 * read the subitems that these jobs bring up to date.
 */
#include "database/upkeep_plan.h"

#include <algorithm>

#include "database/database.h"
#include "database/derived_tables.h"
#include "database/main_table.h"
#include "database/xref_groups.h"

namespace {

bool HasHierarchy(const DatabaseFieldSet& fields, int field) {
  const DatabaseFieldDef& definition = fields.GetField(field);
  return definition.HasItemNums() && definition.GetType() == DatabaseFieldType::String && !fields.IsSessionField(field);
}

// The column of a field in the main table; empty for no field (-1).
std::string GetColumnName(const std::vector<MainTableColumn>& columns, int field) {
  if (field == -1) return "";
  auto holdsField = [&](const MainTableColumn& column) {
    // A field can own a column of kind DateTime, which is passed over here. Such a field gets the
    // name of its other column, or an empty name if it has none.
    return column.field == field && column.kind != MainTableColumn::DateTime;
  };
  auto found = std::ranges::find_if(columns, holdsField);
  return found == columns.end() ? "" : found->name;
}

// The item of the page that ends a session, where the log has one.
uint32_t FindLogoutPage(SQLDatabase& database, int pageField) {
  if (pageField == -1) return 0;
  ItemNums& pages = database.GetItems(pageField);
  uint32_t page = pages.GetNumFromItem("(logout)", false);
  // Item number 0 stands for not found, so the spelling without parentheses counts only when the
  // log lacks the other. A result of 0 means that no page ends a session.
  return page != 0 ? page : pages.GetNumFromItem("logout", false);
}

SessionSource GetSessionSource(SQLDatabase& database) {
  const DatabaseFieldSet& fields = database.GetFields();
  const DatabaseFieldNumbers& numbers = fields.Numbers();
  const std::vector<MainTableColumn> columns = GetMainTableColumns(fields);
  const Profile& profile = database.GetProfile();
  return {
      .event = GetColumnName(columns, numbers.sessionEvent),
      .visitor = GetColumnName(columns, numbers.sessionVisitorId),
      .page = GetColumnName(columns, numbers.sessionPage),
      .sessionId = GetColumnName(columns, numbers.sessionId),
      .rules = {.timeout = profile.GetOptionInt("statistics.miscellaneous.session_timeout", 0),
                .longestDuration = profile.GetOptionInt("statistics.miscellaneous.maximum_session_duration", 0),
                .removeReloads = profile.GetOptionBool("statistics.miscellaneous.remove_reloads_from_sessions", false),
                .logoutPage = FindLogoutPage(database, numbers.sessionPage)}};
}

// Whether a group for reports that has no table yet can do without. Making it takes longer than pages of few entries
// ever save.
bool CanWait(const SQLDatabase& database, UpkeepPlan::NewGroups newGroups) {
  constexpr uint64_t fewEntries = 1'000'000;
  // Rows must be read again when the database is not on a server, and also when it is but its
  // first row here is not row 0.
  const bool mustReadAll = !database.IsOnServer() || database.GetFirstRowHere() > 0;
  if (newGroups == UpkeepPlan::LeaveToUpdates && mustReadAll) return true;
  // With NewGroups::Make, a database of 999,999 rows that is not on a server still waits, and one
  // of 1,000,000 does not. On a server whose first row here is 0, a group does not wait in either
  // mode.
  return !database.IsOnServer() && database.GetNumRows() < fewEntries;
}

}  // namespace

Hierarchy GetHierarchy(SQLDatabase& database, int field) {
  const DatabaseFieldDef& definition = database.GetFields().GetField(field);
  return {.field = field,
          .levels = definition.GetLevels(),
          .subitems = GetSubitemTableName(definition),
          .bottomLevelItems = GetBottomLevelItemTableName(definition),
          .markName = std::string(hierarchyMarks) + definition.GetName() + ".cfg"};
}

XrefTable GetXrefTable(SQLDatabase& database, const XrefGroup& group) {
  const DatabaseFieldSet& fields = database.GetFields();
  const std::vector<MainTableColumn> columns = GetMainTableColumns(fields);
  // The columns keep the order of the group's fields. XrefTable::Describe lists them in that order
  // and its text is compared with the mark, so another order means that the table is made anew.
  XrefTable table{.profile = std::string(database.GetProfile().GetName()),
                  .name = GetXrefTableName(group),
                  .markName = xrefMarks + group.id + ".cfg",
                  .hasLevels = group.aggregated};
  for (int field : group.fields) {
    const DatabaseFieldDef& definition = fields.GetField(field);
    table.columns.push_back({.name = GetColumnName(columns, field),
                             .databaseField = definition.GetName(),
                             .aggregation = definition.GetAggregation(),
                             .isItem = definition.HasItemNums(),
                             .subitems = GetSubitemTableName(definition)});
  }
  if (group.countsEntries) table.columns.push_back({.name = "loadorder", .aggregation = Aggregation::Count});
  const int day = fields.Numbers().dateTime;
  // A table with a day can have its totals written whenever a day of the log ends. One with levels
  // gets no day, because its totals are complete only after the last row.
  if (!group.aggregated && group.Contains(day)) table.day = GetColumnName(columns, day);
  return table;
}

UpkeepPlan::UpkeepPlan(SQLDatabase& database, NewGroups newGroups) {
  const DatabaseFieldSet& fields = database.GetFields();
  for (int field = 0; field < static_cast<int>(fields.GetNumFields()); field++) {
    if (HasHierarchy(fields, field)) hierarchies.push_back(GetHierarchy(database, field));
  }
  for (size_t i = 0; i < GetXrefGroupCount(database.GetProfile()); i++) {
    const XrefGroup& group = GetXrefGroup(database.GetProfile(), i);
    if (group.disabled) continue;
    XrefTable table = GetXrefTable(database, group);
    const bool canWait = group.isForReports && CanWait(database, newGroups);
    // A group that could wait stays in the plan once its mark covers rows, since its table exists
    // and has to keep up with the log. The count is 0 without a usable mark, for example after the
    // settings of the table have changed.
    if (canWait && CountCoveredRows(database.GetFiles(), table) == 0) continue;
    xrefs.push_back(std::move(table));
  }
  if (fields.AreSessionsPossible()) sessions = GetSessionSource(database);
}

void UpkeepPlan::SetIsBuild() {
  // The flag makes each update note all rows of the table as merged. With 5000 rows the limit for
  // merging is then 2 * 5000 + 1000 = 11,000, which the table does not exceed.
  for (XrefTable& xref : xrefs) xref.isBeingBuilt = true;
}

std::string UpkeepPlan::Describe() const {
  std::string text;
  for (const XrefTable& xref : xrefs) text += xref.Describe() + ";";
  return sessions ? text + sessions->Describe() : text;
}

std::vector<Job> GetHierarchyJobs(const UpkeepPlan& plan, DatabaseFiles& files) {
  std::vector<Job> jobs;
  // Each job refers to the element in the plan's vector, not to a copy. Adding or removing
  // hierarchies before the jobs have run would leave them with dangling references.
  for (const Hierarchy& hierarchy : plan.hierarchies) jobs.push_back([&] { UpdateHierarchy(files, hierarchy); });
  return jobs;
}

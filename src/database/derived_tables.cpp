#include "database/derived_tables.h"

#include <algorithm>

#include "database/database.h"
#include "database/hierarchies.h"
#include "database/item_tree.h"
#include "database/main_table.h"
#include "database/parallel_jobs.h"
#include "database/session_table.h"
#include "database/upkeep_mark.h"
#include "database/xref_groups.h"
#include "database/xref_tables.h"
#include "foundation/directories.h"
#include "foundation/file_trees.h"
#include "foundation/installation.h"
#include "tasks/task_progress.h"

namespace {

constexpr const char* hierarchyStep = "building_hierarchy_tables";
constexpr const char* otherStep = "building_xref_tables";

std::string GetLockPath(RunContext& ctx, SQLDatabase& database) {
  std::string path =
      GetLogAnalysisInfoDirectory() + "Locks/" + std::string(database.GetProfile().GetName()) + "/derived_tables_lock";
  CreateParentDirectories(ctx, path);
  return path;
}

std::string GetSessionMarkPath(SQLDatabase& database) {
  return database.GetFiles().GetDirectory() + "session_table_info.cfg";
}
std::string GetXrefMarkDirectory(SQLDatabase& database) {
  return database.GetFiles().GetDirectory() + "main_table/xrefs/";
}

std::string GetFieldTableName(RunContext& ctx, SQLDatabase& database, int field, const char* kind) {
  std::string name = database.GetFields(ctx).GetField(field).GetName();
  if (name == "date_time") name = "bottomleveldate";
  if (name.starts_with('_')) name[0] = 'S';
  return name + kind;
}

bool HasHierarchy(const DatabaseFieldSet& fields, int field) {
  const DatabaseFieldDef& definition = fields.GetField(field);
  return definition.HasItemNums() && definition.GetType() == DatabaseFieldType::String && !fields.IsSessionField(field);
}

// The column of a field in the main table; empty for no field (-1).
std::string GetColumnName(const std::vector<MainTableColumn>& columns, int field) {
  if (field == -1) return "";
  auto holdsField = [&](const MainTableColumn& column) {
    return column.field == field && column.kind != MainTableColumn::DateTime;
  };
  auto found = std::ranges::find_if(columns, holdsField);
  return found == columns.end() ? "" : found->name;
}

HierarchyTables GetHierarchyTables(RunContext& ctx, SQLDatabase& database, int field) {
  const char* name = database.GetFields(ctx).GetField(field).GetName();
  return {.subitems = GetSubitemTableName(ctx, database, field),
          .bottomLevelItems = GetBottomLevelItemTableName(ctx, database, field),
          .markPath = database.GetFiles().GetDirectory() + "hierarchies/" + name + ".cfg"};
}

XrefTable GetXrefTable(RunContext& ctx, SQLDatabase& database, const XrefGroup& group) {
  const DatabaseFieldSet& fields = database.GetFields(ctx);
  const std::vector<MainTableColumn> columns = GetMainTableColumns(ctx, fields);
  XrefTable table{.name = GetXrefTableName(group),
                  .markPath = GetXrefMarkDirectory(database) + std::to_string(group.index) + ".cfg",
                  .hasLevels = group.aggregated};
  for (int field : group.fields) {
    const DatabaseFieldDef& definition = fields.GetField(field);
    table.columns.push_back({.name = GetColumnName(columns, field),
                             .databaseField = definition.GetName(),
                             .aggregation = definition.GetAggregation(),
                             .isItem = definition.HasItemNums(),
                             .subitems = GetSubitemTableName(ctx, database, field)});
  }
  return table;
}

// The item of the page that ends a session, where the log has one.
uint32_t FindLogoutPage(RunContext& ctx, SQLDatabase& database, int pageField) {
  if (pageField == -1) return 0;
  ItemNums& pages = database.GetItems(ctx, pageField);
  uint32_t page = pages.GetNumFromItem(ctx, "(logout)", false);
  return page != 0 ? page : pages.GetNumFromItem(ctx, "logout", false);
}

SessionSource GetSessionSource(RunContext& ctx, SQLDatabase& database) {
  const DatabaseFieldSet& fields = database.GetFields(ctx);
  const DatabaseFieldNumbers& numbers = fields.Numbers();
  const std::vector<MainTableColumn> columns = GetMainTableColumns(ctx, fields);
  const Profile& profile = database.GetProfile();
  return {
      .event = GetColumnName(columns, numbers.sessionEvent),
      .visitor = GetColumnName(columns, numbers.sessionVisitorId),
      .page = GetColumnName(columns, numbers.sessionPage),
      .sessionId = GetColumnName(columns, numbers.sessionId),
      .rules = {
          .timeout = profile.GetOptionInt(ctx, "statistics.miscellaneous.session_timeout", 0),
          .longestDuration = profile.GetOptionInt(ctx, "statistics.miscellaneous.maximum_session_duration", 0),
          .removeReloads = profile.GetOptionBool(ctx, "statistics.miscellaneous.remove_reloads_from_sessions", false),
          .logoutPage = FindLogoutPage(ctx, database, numbers.sessionPage)}};
}

// What all tables have in common: up to which row of the main table they are complete, and how they were made. It saves
// looking at each of them.
class CommonMark {
 public:
  static std::string GetPath(SQLDatabase& database) {
    return database.GetFiles().GetDirectory() + "derived_tables.cfg";
  }

  CommonMark(RunContext& ctx, SQLDatabase& database) : path(GetPath(database)) {
    current.covered = database.GetNumRows();
    for (size_t i = 0; i < GetXrefGroupCount(ctx, database.GetProfile()); i++) {
      const XrefGroup& group = GetXrefGroup(ctx, database.GetProfile(), i);
      if (!group.disabled) current.settings += GetXrefTable(ctx, database, group).Describe() + ";";
    }
    if (database.GetFields(ctx).AreSessionsPossible()) current.settings += GetSessionSource(ctx, database).Describe();
    stored = ReadUpkeepMark(ctx, path, key).value_or(UpkeepMark());
  }

  // Another process may have brought the tables further than this one knows the main table.
  bool IsUpToDate() const { return stored.covered >= current.covered && stored.settings == current.settings; }
  uint64_t CountNewRows() const { return current.covered - std::min(stored.covered, current.covered); }
  void Write(RunContext& ctx) { WriteUpkeepMark(ctx, path, key, current); }

 private:
  static constexpr const char* key = "last_main_table_line_number_processed_plus_one";

  std::string path;
  UpkeepMark stored, current;
};

void RemoveMarks(RunContext& ctx, SQLDatabase& database, const std::string& markPath) {
  DeleteFileRetry(ctx, CommonMark::GetPath(database));
  DeleteFileRetry(ctx, markPath);
}

// --- The jobs. They run in any thread: what they need to know of the profile is worked out before.

Job MakeHierarchyJob(RunContext& ctx, SQLDatabase& database, int field) {
  return [&database, field, tables = GetHierarchyTables(ctx, database, field),
          levels = database.GetFields(ctx).GetField(field).GetLevels()](RunContext& ctx) {
    UpdateHierarchy(ctx, database.GetFiles(), tables, database.GetItems(ctx, field), levels);
  };
}

Job MakeXrefJob(RunContext& ctx, SQLDatabase& database, const XrefGroup& group) {
  return [&database, table = GetXrefTable(ctx, database, group)](RunContext& ctx) {
    UpdateXrefTable(ctx, database.GetFiles(), table, *database.OpenMainTable(ctx));
  };
}

Job MakeSessionJob(RunContext& ctx, SQLDatabase& database) {
  return [&database, source = GetSessionSource(ctx, database)](RunContext& ctx) {
    UpdateSessionTable(ctx, database.GetFiles(), "sessions", GetSessionMarkPath(database), source,
                       *database.OpenMainTable(ctx));
  };
}

void RunAll(RunContext& ctx, const std::vector<Job>& jobs, bool inThreads) {
  if (inThreads) return RunJobs(ctx, jobs);
  for (const Job& job : jobs) job(ctx);
}

// With the lock held.
void UpdateAll(RunContext& ctx, SQLDatabase& database) {
  database.Refresh(ctx);
  CommonMark mark(ctx, database);
  if (mark.IsUpToDate()) return;

  const DatabaseFieldSet& fields = database.GetFields(ctx);
  std::vector<Job> hierarchies, others;
  for (int field = 0; field < static_cast<int>(fields.GetNumFields()); field++) {
    if (HasHierarchy(fields, field)) hierarchies.push_back(MakeHierarchyJob(ctx, database, field));
  }
  for (size_t i = 0; i < GetXrefGroupCount(ctx, database.GetProfile()); i++) {
    const XrefGroup& group = GetXrefGroup(ctx, database.GetProfile(), i);
    if (!group.disabled) others.push_back(MakeXrefJob(ctx, database, group));
  }
  if (fields.AreSessionsPossible()) others.push_back(MakeSessionJob(ctx, database));

  constexpr uint64_t fewRows = 20'000;  // they take less time than starting threads
  const bool inThreads = mark.CountNewRows() > fewRows;
  StartProgressStep(ctx, hierarchyStep, 1);
  RunAll(ctx, hierarchies, inThreads);
  StartProgressStep(ctx, otherStep, 1);
  RunAll(ctx, others, inThreads);
  FinishProgressStep(ctx, otherStep);
  mark.Write(ctx);
}

}  // namespace

void UpdateDerivedTables(RunContext& ctx, SQLDatabase& database) {
  if (CommonMark(ctx, database).IsUpToDate()) return;  // also for those who have the tables in use
  FileLock lock(ctx, GetLockPath(ctx, database));
  UpdateAll(ctx, database);
}

std::vector<std::string> GetDerivedTableSteps() {
  return {hierarchyStep, otherStep};
}

void ForgetHierarchy(RunContext& ctx, SQLDatabase& database, int field) {
  FileLock lock(ctx, GetLockPath(ctx, database));
  RemoveMarks(ctx, database, GetHierarchyTables(ctx, database, field).markPath);
}

void ForgetXrefTable(RunContext& ctx, SQLDatabase& database, size_t group) {
  FileLock lock(ctx, GetLockPath(ctx, database));
  RemoveMarks(ctx, database, GetXrefTable(ctx, database, GetXrefGroup(ctx, database.GetProfile(), group)).markPath);
}

void ForgetDerivedTables(RunContext& ctx, SQLDatabase& database) {
  FileLock lock(ctx, GetLockPath(ctx, database));
  RemoveMarks(ctx, database, GetSessionMarkPath(database));
  DeleteDirectoryTree(ctx, GetXrefMarkDirectory(database));
}

DerivedTablesInUse::DerivedTablesInUse(RunContext& ctx, SQLDatabase& database)
    : lock(GetLockPath(ctx, database), FileLock::Shared) {
  while (true) {
    lock.Acquire(ctx);
    database.Refresh(ctx);
    if (CommonMark(ctx, database).IsUpToDate()) return;
    lock.Release(ctx);
    UpdateDerivedTables(ctx, database);
  }
}

std::vector<uint32_t> ReadItemsAbove(RunContext& ctx, SQLDatabase& database, int field) {
  auto subitems = OpenLocalFileTable(ctx, database.GetFiles(), GetSubitemTableName(ctx, database, field), true);
  const ItemTree tree(subitems->GetRows(ctx));
  const uint32_t highest = static_cast<uint32_t>(subitems->GetNumRows()) + ItemTree::root;
  std::vector<uint32_t> above(highest + 1);
  bool hasLevels = false;
  for (uint32_t item = ItemTree::root + 1; item <= highest; item++) {
    above[item] = tree.GetItemAbove(item);
    hasLevels |= above[item] != ItemTree::root;
  }
  if (!hasLevels) above.clear();
  return above;
}

const XrefGroup* FindSmallestXrefGroup(RunContext& ctx, SQLDatabase& database, const std::vector<bool>& fields) {
  const XrefGroup* smallest = nullptr;
  uint64_t fewestRows = 0;
  for (size_t i = 0; i < GetXrefGroupCount(ctx, database.GetProfile()); i++) {
    const XrefGroup& group = GetXrefGroup(ctx, database.GetProfile(), i);
    bool fits = !group.disabled;
    for (size_t field = 0; field < fields.size(); field++) fits &= !fields[field] || group.Contains(field);
    if (!fits) continue;
    uint64_t numRows = CountXrefRows(ctx, GetXrefTable(ctx, database, group));
    if (!smallest || numRows < fewestRows) {
      smallest = &group;
      fewestRows = numRows;
    }
  }
  return smallest;
}

std::string GetSubitemTableName(RunContext& ctx, SQLDatabase& database, int field) {
  return GetFieldTableName(ctx, database, field, "subitem");
}

std::string GetBottomLevelItemTableName(RunContext& ctx, SQLDatabase& database, int field) {
  return GetFieldTableName(ctx, database, field, "bottomlevelitem");
}

std::string GetXrefTableName(const XrefGroup& group) {
  return "xref" + std::to_string(group.index);
}

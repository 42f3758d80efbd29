/*
 * Keeps the tables computed from the main table in step with it, and holds them still for those
 * who read them. A common mark records how many rows they cover and what they look like, so one
 * comparison tells whether there is work. Updates take the lock, look again, make the hierarchies,
 * then the other tables, and write the mark last. Readers share a lock on the same file and check
 * the mark while they hold it. Tables are made anew by deleting their marks, which leaves the work
 * to the next update.
 */
#include "database/derived_tables.h"

#include <algorithm>
#include <filesystem>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "config/installation.h"
#include "config/sql_names.h"
#include "database/database.h"
#include "database/hierarchies.h"
#include "database/main_table.h"
#include "database/parallel_jobs.h"
#include "database/server/table_copies.h"
#include "database/session_table.h"
#include "database/upkeep_mark.h"
#include "database/upkeep_plan.h"
#include "database/xref_groups.h"
#include "database/xref_tables.h"
#include "engine/tables/item_tree.h"
#include "engine/tables/table_directory.h"
#include "tasks/cleanup.h"
#include "tasks/task_progress.h"

namespace {

// These names are used both to start the steps and in GetDerivedTableSteps, so that progress is
// reported under the names announced there.
constexpr const char* hierarchyStep = "building_hierarchy_tables";
constexpr const char* otherStep = "building_xref_tables";

std::string GetLockPath(const Profile& profile) {
  return profile.GetDatabaseDirectory() + "derived_tables_lock";
}

std::string GetFieldTableName(const DatabaseFieldDef& field, const char* kind) {
  return GetNameInTables(field.GetName()) + kind;
}

// It has to stay at the very end of the description, because IsOfVersionWithoutSums looks for it
// there.
constexpr std::string_view noteOfSums = ";sums";

// How the tables are made, and how many bytes they have: somebody may have deleted a file, or cut it off. The end says
// that a version of the program has written them which knows sums.
std::string DescribeTables(const DatabaseFiles& files, const UpkeepPlan& plan) {
  uintmax_t size = 0;
  auto addFile = [&](const std::string& path) {
    std::error_code error;
    const uintmax_t bytes = std::filesystem::file_size(path, error);
    // The extra 1 tells an empty file from a missing one: missing adds 0, empty adds 1, and 500
    // bytes add 501.
    if (!error) size += bytes + 1;
  };
  auto add = [&](const std::string& table) {
    const std::string directory = GetTableDirectory(files, table);
    for (const char* file : {"/data.tbl", "/header.cfg"}) addFile(directory + file);
  };
  for (const Hierarchy& hierarchy : plan.hierarchies) {
    add(hierarchy.subitems);
    add(hierarchy.bottomLevelItems);
  }
  for (const XrefTable& xref : plan.xrefs) {
    add(xref.name);
    for (const XrefTable::Column& column : xref.columns) {
      // Other columns have no files of sets to count.
      if (column.aggregation != Aggregation::Unique) continue;
      const std::string sets = GetTableDirectory(files, xref.name) + "/sets/" + column.name;
      for (const char* file : {"/header.dat", "/lists.dat"}) addFile(sets + file);
    }
  }
  if (plan.sessions) add("sessions");
  return plan.Describe() + ";" + std::to_string(size) + std::string(noteOfSums);
}

// What all tables have in common: up to which row of the main table they are complete, and what they are like. It saves
// opening each of them.
class CommonMark {
 public:
  static std::string GetPath(SQLDatabase& database) {
    return database.GetFiles().GetDirectory() + "derived_tables.cfg";
  }

  // The mark and the number of rows are read once, here. Whoever needs the present state has to
  // refresh the database first and then make a new object.
  explicit CommonMark(SQLDatabase& database)
      : path(GetPath(database)), stored(ReadUpkeepMark(path, coveredRowsKey)), numRows(database.GetNumRows()) {}

  // Another process may have brought the tables further than this one knows the main table.
  bool IsUpToDate(const DatabaseFiles& files, const UpkeepPlan& plan) const {
    return stored && stored->covered >= numRows && stored->settings == DescribeTables(files, plan);
  }
  bool IsMissing() const { return !stored; }
  bool IsOfVersionWithoutSums() const { return stored && !stored->settings.ends_with(noteOfSums); }
  // The smaller number is taken so that the unsigned subtraction cannot wrap. Of 100 rows, a mark
  // at 80 leaves 20 new ones, a mark at 120 leaves none, and without a mark all 100 are new.
  uint64_t CountNewRows() const { return numRows - std::min(stored ? stored->covered : 0, numRows); }
  // Call it when the tables are complete, since the description includes the sizes that their
  // files have at this moment.
  void Write(const DatabaseFiles& files, const UpkeepPlan& plan) const {
    WriteUpkeepMark(path, coveredRowsKey, {.covered = numRows, .settings = DescribeTables(files, plan)});
  }

 private:
  // The order of these members matters: the path must exist before the mark is read from it.
  const std::string path;
  const std::optional<UpkeepMark> stored;
  const uint64_t numRows;
};

bool IsUpToDate(SQLDatabase& database, UpkeepPlan::NewGroups newGroups) {
  UpkeepPlan plan(database, newGroups);
  const CommonMark mark(database);
  if (mark.IsUpToDate(database.GetFiles(), plan)) return true;
  // An update that is to make groups does not accept their absence, so it tries them again. Others
  // go on to the second comparison, which accepts tables without any groups.
  if (newGroups == UpkeepPlan::Make) return false;
  plan.xrefs.clear();  // as a full disk leaves them
  return mark.IsUpToDate(database.GetFiles(), plan);
}

// With the lock held.
void RemoveMarks(SQLDatabase& database, const std::vector<std::string>& names) {
  // The common mark goes whatever the names are. If it stayed, IsUpToDate could still say yes, and
  // the next update would return before it noticed the other marks.
  DeleteFileRetry(CommonMark::GetPath(database));
  for (const std::string& name : names) DeleteDirectoryTree(database.GetFiles().GetDirectory() + name);
}

void RemoveAllMarks(SQLDatabase& database) {
  RemoveMarks(database, {hierarchyMarks, sessionMarkName, xrefMarks});
}

void RunStep(RunContext& ctx, const char* step, const std::vector<Job>& jobs, bool inThreads) {
  StartProgressStep(ctx, step, static_cast<double>(jobs.size()));
  // Without threads the jobs run here in their order, and the position is the number of those
  // already done.
  if (inThreads) return RunJobs(jobs);
  TaskProgress* progress = FindTaskProgress(ctx);
  for (size_t i = 0; i < jobs.size(); i++) {
    if (progress) progress->SetPosition(static_cast<double>(i));
    jobs[i]();
  }
}

// The first row of the main table that some table still needs. Rows in front of it can be on a server alone.
rownum_t FindFirstNeededRow(DatabaseFiles& files, const UpkeepPlan& plan, rownum_t numRows) {
  // Starting at the number of rows means that nothing is needed. With 1000 rows, a session table
  // that covers 900 and a group that covers 400 give 400. A table that claims 1200 rows cannot
  // belong to this main table and needs them from row 0.
  rownum_t first = numRows;
  auto take = [&](rownum_t covered) { first = std::min(first, covered > numRows ? 0 : covered); };
  if (plan.sessions) take(CountCoveredRows(files, *plan.sessions));
  for (const XrefTable& xref : plan.xrefs) take(CountCoveredRows(files, xref));
  return first;
}

// An older version of the program changes rows and leaves their sums as they are. For the main table info.cfg tells
// which still hold.
void DeleteTableSums(const DatabaseFiles& files) {
  for (const DirectoryEntry& table : ListDirectoryEntries(files.GetDirectory() + "Tables")) {
    if (table.name != "main_table") FileSums::Delete(table.path + "/data.tbl");
  }
}

void MakeAll(SQLDatabase& database, const UpkeepPlan& plan) {
  RunContext& ctx = database.GetContext();
  // Taken before the work, so that the number of rows it will write is the one known at the start.
  const CommonMark mark(database);
  DatabaseFiles& files = database.GetFiles();
  constexpr uint64_t fewRows = 20'000;  // they take less time than starting threads
  // With exactly 20,000 new rows the jobs still run one by one; one row more and they run in
  // threads.
  const bool inThreads = mark.CountNewRows() > fewRows;
  // Rows that are on a server alone are fetched first, but just from the earliest one that a table
  // still lacks.
  if (database.GetFirstRowHere() > 0) database.BringRowsHere(FindFirstNeededRow(files, plan, database.GetNumRows()));
  RunStep(ctx, hierarchyStep, GetHierarchyJobs(plan, files), inThreads);
  // The jobs refer to the plan and the files instead of copying them, so both have to outlive the
  // step.
  std::vector<Job> others = {[&] { UpdateXrefTables(files, plan.xrefs); }};
  if (plan.sessions) others.push_back([&] { UpdateSessionTable(files, *plan.sessions); });
  RunStep(ctx, otherStep, others, inThreads);
  FinishProgressStep(ctx, otherStep);
  // Comes last on purpose: if a job raises, the former mark stays, and the next update takes up
  // the work again.
  mark.Write(files, plan);
}

// With the lock held.
void UpdateAll(SQLDatabase& database, UpkeepPlan::NewGroups newGroups) {
  // Another process may have done the work while this one waited for the lock, so the look before
  // the lock is repeated with fresh numbers.
  database.Refresh();
  if (IsUpToDate(database, newGroups)) return;
  if (CommonMark(database).IsOfVersionWithoutSums()) DeleteTableSums(database.GetFiles());
  UpkeepPlan plan(database, newGroups);
  // Without a common mark the plan is treated as that of a build.
  if (CommonMark(database).IsMissing()) plan.SetIsBuild();
  try {
    MakeAll(database, plan);
  } catch (const WriteError&) {
    // Reports can do without the totals of groups, whose files leave room for the rest. The next update makes them
    // anew.
    if (newGroups == UpkeepPlan::Make || plan.xrefs.empty()) throw;
    for (const XrefTable& xref : plan.xrefs) DeleteXrefTable(database.GetFiles(), xref);
    EmptyTrash(0);  // with the former ones
    // The mark then describes tables without groups, which is what the second comparison in
    // IsUpToDate accepts for readers.
    plan.xrefs.clear();
    MakeAll(database, plan);
  }
}

void BringUpToDate(SQLDatabase& database, UpkeepPlan::NewGroups newGroups) {
  if (IsUpToDate(database, newGroups)) return;  // also for those who have the tables in use
  const FileLock lock = LockDerivedTables(database.GetProfile());
  try {
    UpdateAll(database, newGroups);
  } catch (const DamagedFile&) {
    // With the marks gone, the second attempt starts over instead of building on the damaged file.
    // If that one meets damage too, the error goes to the caller.
    RemoveAllMarks(database);
    UpdateAll(database, newGroups);
  }
}

}  // namespace

void UpdateDerivedTables(SQLDatabase& database) {
  // Asks for the groups as well, unlike readers, who get along without them when the disk was
  // full.
  BringUpToDate(database, UpkeepPlan::Make);
}

FileLock LockDerivedTables(const Profile& profile) {
  // The same file that DerivedTablesInUse locks as shared, so this waits for the readers and they
  // wait for it.
  return FileLock(GetLockPath(profile));
}

std::vector<std::string> GetDerivedTableSteps() {
  return {hierarchyStep, otherStep};
}

void ForgetHierarchy(SQLDatabase& database, int field) {
  const FileLock lock = LockDerivedTables(database.GetProfile());
  RemoveMarks(database, {GetHierarchy(database, field).markName});
}

void ForgetXrefTable(SQLDatabase& database, size_t group) {
  const FileLock lock = LockDerivedTables(database.GetProfile());
  RemoveMarks(database, {GetXrefTable(database, GetXrefGroup(database.GetProfile(), group)).markName});
}

void ForgetAllTables(SQLDatabase& database) {
  const FileLock lock = LockDerivedTables(database.GetProfile());
  RemoveAllMarks(database);
}

void ChangeRowNumbers(SQLDatabase& database, const std::function<void()>& change) {
  const FileLock lock = LockDerivedTables(database.GetProfile());
  // The marks go before the rows change. If the change breaks off halfway, no table made from the
  // old numbers passes for a current one.
  RemoveMarks(database, {sessionMarkName});
  // The change may need their room: who removes entries often does so because the disk is full.
  const DatabaseFiles& files = database.GetFiles();
  DeleteDirectoryTree(GetTableDirectory(files, "sessions"));
  // The marks on disk tell which group tables there are, rather than the settings of the profile.
  for (const std::string& mark : ListDirectory(files.GetDirectory() + xrefMarks)) {
    // The id is the name up to its last dot: "abc.cfg" gives "abc". A name without a dot is taken
    // whole.
    const XrefGroup group{.id = mark.substr(0, mark.rfind('.'))};  // which the profile may have no more
    DeleteXrefTable(files, GetXrefTable(database, group));
  }
  change();
}

static void BringAllRowsHere(SQLDatabase& database) {
  const FileLock lock = LockDerivedTables(database.GetProfile());
  // The lock may have been waited for, and the rows may have come meanwhile, so the state is read
  // again before they are fetched.
  database.Refresh();
  database.BringRowsHere(0);
}

// If the tables of this database object are already in use, their lock is shared, so nested use
// does not wait for itself.
DerivedTablesInUse::DerivedTablesInUse(SQLDatabase& database, Rows rows) : lock(database.derivedTablesLock.lock()) {
  if (lock) return;
  auto newLock = std::make_shared<FileLock>(FileLock::LockLater, GetLockPath(database.GetProfile()), FileLock::Shared);
  while (true) {
    newLock->Acquire();
    database.Refresh();
    const bool isUpToDate = IsUpToDate(database, UpkeepPlan::LeaveToUpdates);
    const bool lacksRows = rows == AllRows && database.GetFirstRowHere() > 0;
    if (isUpToDate && !lacksRows) break;
    // The shared lock has to go first: the calls below take the lock for themselves alone and
    // would wait for this one forever. Others can change the tables in between, which is why the
    // loop checks everything again.
    newLock->Release();
    if (!isUpToDate) BringUpToDate(database, UpkeepPlan::LeaveToUpdates);
    if (lacksRows) BringAllRowsHere(database);
  }
  // The database object does not keep the lock alive; it ends with the last object that uses it.
  database.derivedTablesLock = lock = std::move(newLock);
}

void WithWholeTables(SQLDatabase& database, const std::function<void()>& work) {
  const std::string markPath = CommonMark::GetPath(database);
  // The work can run up to three times, with 2, 1 and 0 attempts left, so it must be able to start
  // from the beginning after it was broken off.
  for (int attemptsLeft = 2;; attemptsLeft--) {
    // Noted before the work, to tell afterwards whether the tables are still those in which the
    // damage was found.
    const std::string mark = GetFileIdentity({markPath});
    try {
      return work();
    } catch (const DamagedFile&) {
      // What the work itself had in use is released by now. If the lock still lives, an outer
      // caller holds it: waiting for the exclusive lock would never end, and the tables must not
      // change under that caller.
      const bool isInUse = !database.derivedTablesLock.expired();  // by who called this function
      if (attemptsLeft == 0 || isInUse) throw;
    }
    const FileLock lock = LockDerivedTables(database.GetProfile());
    if (GetFileIdentity({markPath}) == mark) RemoveAllMarks(database);  // else somebody has made them meanwhile
  }
}

// Of millions of hosts none may have an item above it but the root; then no row is read.
static bool HasLevels(LocalFileTable& subitems, const ItemTree& tree) {
  constexpr colnum_t above = 0;
  for (const RowRange& range : subitems.FindRanges(above, ItemTree::root + 1, INT64_MAX)) {
    // Row 0 belongs to the item right after the root, hence the sum below. The ranges narrow the
    // search, and each row in them is still checked until one has another item above it than the
    // root.
    for (rownum_t row = range.first; row < std::min(range.end, subitems.GetNumRows()); row++) {
      if (tree.GetItemAbove(static_cast<uint32_t>(row) + ItemTree::root + 1) != ItemTree::root) return true;
    }
  }
  return false;
}

std::vector<uint32_t> ReadItemsAbove(SQLDatabase& database, int field) {
  auto subitems = OpenLocalFileTable(database.GetFiles(), GetHierarchy(database, field).subitems, true);
  const ItemTree tree(*subitems);
  // With 5 rows the items are root + 1 to root + 5, so the last number is the number of rows plus
  // that of the root.
  const uint32_t highest = static_cast<uint32_t>(subitems->GetNumRows()) + ItemTree::root;
  if (!HasLevels(*subitems, tree)) return {};
  // One place more than the highest number, so that an item number is its own index. The places up
  // to the root keep their 0.
  std::vector<uint32_t> above(highest + 1);
  for (uint32_t item = ItemTree::root + 1; item <= highest; item++) above[item] = tree.GetItemAbove(item);
  return above;
}

XrefGroupsBySize ListXrefGroups(SQLDatabase& database) {
  XrefGroupsBySize groups;
  for (size_t i = 0; i < GetXrefGroupCount(database.GetProfile()); i++) {
    const XrefGroup& group = GetXrefGroup(database.GetProfile(), i);
    if (group.disabled) continue;
    const XrefTable table = GetXrefTable(database, group);
    if (CountCoveredRows(database.GetFiles(), table) == 0) continue;  // not made yet
    // false sorts before true, so a group for reports with 10 rows still comes after another with
    // 500. The map holds pointers to the groups, not copies.
    groups.emplace(std::pair(group.isForReports, CountXrefRows(database.GetFiles(), table)), &group);
  }
  return groups;
}

const XrefGroup* FindSmallestXrefGroup(const XrefGroupsBySize& groups, const std::vector<bool>& fields,
                                       bool withEntryCount) {
  for (const auto& [cost, group] : groups) {
    // Fails in one case: the number of entries is asked for and the group does not count them.
    bool fits = group->countsEntries >= withEntryCount;
    for (size_t field = 0; field < fields.size(); field++) fits &= !fields[field] || group->Contains(field);
    // The groups come in the order of their keys, so the first that fits is the best. If fields A
    // and B are asked for, a group of 50 rows with A alone is passed over for one of 200 rows with
    // both.
    if (fits) return group;
  }
  return nullptr;
}

bool IsTableOfDatabase(SQLDatabase& database, const std::string& name) {
  std::vector<std::string> names = {"main_table", "%main_table", "sessions"};
  const DatabaseFieldSet& fields = database.GetFields();
  for (size_t i = 0; i < fields.GetNumFields(); i++) {
    const DatabaseFieldDef& field = fields.GetField(static_cast<int>(i));
    names.insert(names.end(),
                 {GetItemTableName(field), GetSubitemTableName(field), GetBottomLevelItemTableName(field)});
  }
  for (size_t i = 0; i < GetXrefGroupCount(database.GetProfile()); i++) {
    names.push_back(GetXrefTableName(GetXrefGroup(database.GetProfile(), i)));
  }
  // A server can have tables of its own for this profile, so their names are added when the
  // database is there.
  if (database.IsOnServer()) {
    const std::vector<std::string> there =
        GetServerTableNames(database.GetProfile(), GetSQLServer(database.GetProfile()));
    names.insert(names.end(), there.begin(), there.end());
  }
  // Upper and lower case make no difference: "Sessions" is found as "sessions".
  return std::ranges::any_of(names, [&](const std::string& own) { return EqualsIgnoreCase(own, name); });
}

std::string GetItemTableName(const DatabaseFieldDef& field) {
  return GetFieldTableName(field, "itemnum");
}

std::string GetSubitemTableName(const DatabaseFieldDef& field) {
  return GetFieldTableName(field, "subitem");
}

std::string GetBottomLevelItemTableName(const DatabaseFieldDef& field) {
  return GetFieldTableName(field, "bottomlevelitem");
}

std::string GetXrefTableName(const XrefGroup& group) {
  // The name depends on the id alone, so a group known just by its id has one, too: "7" gives
  // "xref7".
  return "xref" + group.id;
}

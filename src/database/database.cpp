#include "database/database.h"

#include <algorithm>
#include <optional>

#include "base/digests.h"
#include "base/errors.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/hexadecimal.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/sql_names.h"
#include "database/database_place.h"
#include "database/database_settings.h"
#include "database/database_task.h"
#include "database/derived_tables.h"
#include "database/directory_beside.h"
#include "database/field_indices.h"
#include "database/main_table.h"
#include "database/server/server_main_table.h"
#include "database/server/server_tables.h"
#include "database/upkeep_mark.h"
#include "engine/sql/ksql_query.h"
#include "engine/tables/table_cells.h"
#include "engine/tables/temporary_tables.h"
#include "tasks/database_outcome.h"
#include "tasks/database_writing.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

namespace {

// What a context keeps for its actions and built-ins.
struct DatabaseState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::Database;

  std::unique_ptr<SQLDatabase> current;
  std::vector<std::unique_ptr<SQLDatabase>> replaced;  // somebody may still hold them
  std::string lookedFor;                               // the merged profile for whose news this context has looked
  std::string missingNews;                             // what that has told
};

[[noreturn]] void RaiseNotBuilt(const Profile& profile, DatabaseFiles::Access access) {
  RequireKnownVersion(profile);
  const OwnedNode outcome(NewNode(profile.GetContext(), nullptr, "outcome"));
  const bool isBeingBuilt = access == DatabaseFiles::ReadOnly &&  // a writer would find itself
                            ReadOutcome(profile.GetDatabaseDirectory(), outcome.get()) &&
                            OptionText(outcome.get(), "state") == "running";
  throw Error(isBeingBuilt ? "$lang_messages.ERROR_DATABASE_BEING_BUILT" : "$lang_messages.ERROR_DATABASE_NOT_BUILT",
              {profile.GetName()});
}

Profile& PrepareToOpen(Profile& profile, DatabaseFiles::Access access) {
  SQLDatabase::CheckKind(profile);
  if (access == DatabaseFiles::ReadWrite) RequireOwnPlace(profile);
  if (!SQLDatabase::IsBuilt(profile)) RaiseNotBuilt(profile, access);
  if (access == DatabaseFiles::ReadWrite) NoteOwner(profile);
  profile.GetDatabaseInfo().LoadConfigSnapshot();
  return profile;
}

std::vector<ItemLevels> CopyLevels(const DatabaseFieldSet& fields) {
  std::vector<ItemLevels> levels;
  for (int field = 0; field < static_cast<int>(fields.GetNumFields()); field++) {
    levels.push_back(fields.GetField(field).GetLevels());
  }
  return levels;
}

constexpr const char* rowNumbering = "row_numbering";  // in info.cfg; databases of older versions have none

void SetNewRowNumbering(DatabaseInfo& info) {
  SetNodeString(info.GetNode(), rowNumbering, ToHexadecimal(MakeRandomBytes(8)));
}

Profile& PrepareToCreate(Profile& profile) {
  SQLDatabase::CheckKind(profile);
  MoveToDeleteMe(profile.GetMainDirectory());
  DatabaseInfo& info = profile.GetDatabaseInfo();
  info.Clear();
  SetNodeBool(info.GetNode(), "database_build_started", true);
  SetNewRowNumbering(info);
  info.WriteConfigSnapshot();
  NoteOwner(profile);
  return profile;
}

int64_t ReadNumber(ConfigNode* info, const char* name) {
  ConfigNode* node = info->FindSubnode(name);
  return node ? static_cast<int64_t>(node->GetUint64Value()) : 0;
}

// Brings up to date what the query reads.
std::optional<DerivedTablesInUse> UseTables(SQLDatabase& database, const KSQLQuery& query) {
  const auto isMainTable = [](const std::string& table) { return table == "main_table" || table == "%main_table"; };
  const std::vector<std::string> tables = query.GetSourceTables();
  if (database.IsOnServer() && std::ranges::any_of(tables, isMainTable)) {
    return DerivedTablesInUse(database, DerivedTablesInUse::AllRows);
  }
  if (!std::ranges::all_of(tables, isMainTable)) return DerivedTablesInUse(database);
  return std::nullopt;
}

// In info.cfg: how many rows have sums, and which numbering they had. A version that knows no sums leaves it as it is
// when it adds or removes rows.
constexpr const char* rowsWithSums = "rows_with_sums";

uint64_t CountRowsWithSums(ConfigNode* info) {
  const std::string numbering = std::string(OptionText(info, rowNumbering, "0")) + " ";
  const std::string noted(OptionText(info, rowsWithSums, ""));
  return noted.starts_with(numbering) ? strtoull(noted.c_str() + numbering.size(), nullptr, 10) : 0;
}

constexpr const char* rowsOnServer = "rows_on_server";  // in info.cfg

// Says which rows are a hole.
std::string GetHoleMarkPath(const DatabaseFiles& files) {
  return files.GetDirectory() + "rows_only_on_server.cfg";
}
constexpr const char* holeMarkKey = "rows";

// Stands in info.cfg while rows are removed. Who is killed meanwhile may leave fewer rows than the file says.
constexpr const char* removalMark = "removing_rows";

SQLDatabase::Extent MeasureExtent(LocalFileTable& table) {
  SQLDatabase::Extent extent{.numRows = table.GetNumRows()};
  const colnum_t timeColumn = table.GetColumnNumber("date_time");
  if (timeColumn == noColumn || extent.numRows == 0) return extent;
  const char* row = table.GetRows();
  for (rownum_t i = 0; i < extent.numRows; i++, row += table.GetRowSize()) {
    const int64_t time = ReadCell<int64_t>(row, table.GetColumn(timeColumn));
    extent.IncludeTimes(time, time);
  }
  return extent;
}

}  // namespace

void SQLDatabase::Extent::IncludeTimes(int64_t first, int64_t last) {
  firstTime = firstTime == 0 ? first : std::min(firstTime, first);
  lastTime = std::max(lastTime, last);
}

void SQLDatabase::CheckKind(const Profile& profile) {
  GetSQLServerType(profile);  // raises for an unknown one
}

SQLDatabase::SQLDatabase(Profile& itsProfile, DatabaseFiles::Access access, bool isRepaired)
    : profile(PrepareToOpen(itsProfile, access)),
      files(GetDatabaseSettings(profile), access),
      levels(CopyLevels(profile.GetDatabaseFields())),
      watch(files.GetDirectory()),
      isOnServer(GetSQLServerType(profile) != SQLServerType::Internal),
      isRepaired(isRepaired) {
  Refresh();
  if (access != DatabaseFiles::ReadWrite) return;
  RemoveAbandonedTables(files);
  DirectoryBeside::RemoveAbandoned(files.GetDirectory());
}

SQLDatabase::SQLDatabase(Profile& itsProfile, New)
    : profile(PrepareToCreate(itsProfile)),
      files(GetDatabaseSettings(profile), DatabaseFiles::ReadWrite),
      levels(CopyLevels(profile.GetDatabaseFields())),
      watch(files.GetDirectory()),
      isOnServer(GetSQLServerType(profile) != SQLServerType::Internal) {
  NewLocalFileTable(files, GetMainTableSchema(profile.GetDatabaseFields()), "main_table")->Close();
}

std::unique_ptr<SQLDatabase> SQLDatabase::Create(Profile& profile) {
  return std::unique_ptr<SQLDatabase>(new SQLDatabase(profile, New()));
}

bool SQLDatabase::IsBuilt(Profile& profile) {
  profile.GetDatabaseInfo().Refresh();
  // Earlier versions say it in the same words.
  return OptionBool(profile.GetDatabaseInfo().GetNode(), "initial_build_done", false) && !IsOfEarlierVersion(profile);
}

bool SQLDatabase::NeedsFirstBuild(Profile& profile) {
  if (IsBuilt(profile)) return false;
  RequireKnownVersion(profile);
  RequireNoLostFolder(profile);
  return true;
}

SQLDatabase::Extent SQLDatabase::ReadExtent(Profile& profile) {
  ConfigNode* info = profile.GetDatabaseInfo().GetNode();
  return {.numRows = static_cast<uint64_t>(ReadNumber(info, "load_order_sequence_number")),
          .firstTime = ReadNumber(info, "first_date_time"),
          .lastTime = ReadNumber(info, "last_date_time")};
}

void SQLDatabase::Refresh() {
  if (IsReplaced()) throw Error("$lang_messages.ERROR_DATABASE_REPLACED", {profile.GetName()});
  profile.GetDatabaseInfo().Refresh();
  extent = ReadExtent(profile);
  const uint64_t withSums = CountRowsWithSums(profile.GetDatabaseInfo().GetNode());
  files.LimitRows("main_table", extent.numRows, withSums);
  const std::string holePath = GetHoleMarkPath(files);
  const std::optional<UpkeepMark> hole = ReadUpkeepMark(holePath, holeMarkKey);
  if (!hole && FileExists(holePath)) throw Error("$lang_messages.ERROR_DATABASE_DAMAGED", {profile.GetName()});
  firstRowHere = hole.value_or(UpkeepMark()).covered;
  if (firstRowHere > 0) RequireServerTables(profile);
  std::unique_ptr<LocalFileTable> table = OpenMainTable();
  if (table->GetNumRows() == extent.numRows) return;
  if (!isRepaired && !profile.GetDatabaseInfo().GetNode()->FindSubnode(removalMark)) {
    throw Error(isOnServer ? "$lang_messages.ERROR_DATABASE_DAMAGED" : "$lang_messages.ERROR_ENTRIES_LOST",
                {profile.GetName()});
  }
  extent = MeasureExtent(*table);
  files.LimitRows("main_table", extent.numRows, withSums);
}

// While rows are removed, the number of rows tells whether it has happened.
std::string SQLDatabase::ReadRowNumbering() {
  Refresh();
  ConfigNode* info = profile.GetDatabaseInfo().GetNode();
  const std::string id(OptionText(info, rowNumbering, "0"));
  return info->FindSubnode(removalMark) ? id + "-" + std::to_string(extent.numRows) : id;
}

uint32_t SQLDatabase::AddItem(int field, std::string_view item) {
  const uint32_t known = GetItems(field).GetNumFromItem(item, false);
  return known != 0 ? known : AddMissingItem(field, item);
}

uint32_t SQLDatabase::AddMissingItem(int field, std::string_view item) {
  const std::string above = levels[files.GetField(field).fieldOfItems].GetItemAbove(item);
  if (!above.empty()) AddItem(field, above);
  return GetItems(field).GetNumFromItem(item, true);
}

void SQLDatabase::WriteExtent(ConfigNode* info, const Extent& extent) {
  SetNodeInt(info, "load_order_sequence_number", static_cast<int64_t>(extent.numRows));
  SetNodeInt(info, "first_date_time", extent.firstTime);
  SetNodeInt(info, "last_date_time", extent.lastTime);
}

void SQLDatabase::SetExtent(const Extent& newExtent) {
  extent = newExtent;
  files.LimitRows("main_table", extent.numRows);
  ConfigNode* info = profile.GetDatabaseInfo().GetNode();
  WriteExtent(info, extent);
  SetNodeString(info, rowsWithSums,
                std::string(OptionText(info, rowNumbering, "0")) + " " + std::to_string(extent.numRows));
  if (ConfigNode* mark = info->FindSubnode(removalMark)) info->DeleteSubnode(mark);
}

SQLConnection& SQLDatabase::ConnectToServer() {
  if (!server) server = SQLConnection::Connect(GetSQLServer(profile), SQLConnection::CreateDatabase);
  return *server;
}

SQLConnection* SQLDatabase::GetServer() {
  if (firstRowHere == 0) return nullptr;
  if (!server) {
    try {
      CheckServerRows(ConnectToServer(), firstRowHere);
    } catch (...) {
      server.reset();  // whoever goes on asks again, and gets the same answer
      throw;
    }
  }
  return server.get();
}

uint64_t SQLDatabase::GetRowsOnServer() {
  return ReadNumber(profile.GetDatabaseInfo().GetNode(), rowsOnServer);
}

void SQLDatabase::SetRowsOnServer(uint64_t numRows) {
  SetNodeInt(profile.GetDatabaseInfo().GetNode(), rowsOnServer, static_cast<int64_t>(numRows));
}

// The disk has it before a hole grows, and after rows have filled one: a power failure must not turn the hole into
// entries without anything in them.
void SQLDatabase::SetFirstRowHere(uint64_t row) {
  firstRowHere = row;
  WriteUpkeepMark(GetHoleMarkPath(files), holeMarkKey, {.covered = row}, true);
}

// The mark changes last: rows are read from the server as long as one of them is not here.
void SQLDatabase::BringRowsHere(uint64_t first) {
  if (first >= firstRowHere) return;
  std::unique_ptr<LocalFileTable> table = OpenMainTable();
  FetchRows(*GetServer(), *table, {first, firstRowHere});
  FlushChangedFiles(table->GetDirectory(), 0);
  SetFirstRowHere(first);
}

void SQLDatabase::LeaveRowsToServer() {
  const uint64_t before = firstRowHere;
  if (before == extent.numRows) return;
  SetFirstRowHere(extent.numRows);
  if (!OpenMainTable()->LeaveOutRows(extent.numRows)) SetFirstRowHere(before);
}

std::unique_ptr<LocalFileTable> SQLDatabase::OpenMainTable() {
  return OpenLocalFileTable(files, "main_table", true);
}

void SQLDatabase::KeepRows(const std::function<bool(rownum_t)>& isKept) {
  DatabaseInfo& info = profile.GetDatabaseInfo();
  SetNodeBool(info.GetNode(), removalMark, true);
  SetNewRowNumbering(info);
  if (GetRowsOnServer() > 0) SetRowsOnServer(0);  // also when the profile names no server at present
  info.Write();
  std::unique_ptr<LocalFileTable> table = OpenLocalFileTable(files, "main_table", false);
  table->CutRows(extent.numRows);
  constexpr rownum_t rowsBetweenSafePoints = 65'536;
  TaskProgress* progress = FindTaskProgress(GetContext());
  const auto isKeptUnlessCancelled = [&](rownum_t row) {
    if (row % rowsBetweenSafePoints == 0) {
      StopIfCancelled();
      if (progress) progress->SetPosition(static_cast<double>(row));
    }
    return isKept(row);
  };
  table->KeepRows(isKeptUnlessCancelled, table->GetColumnNumber("loadorder"));
  table->Close();
  SetExtent(MeasureExtent(*OpenMainTable()));
  info.Write();
}

uint64_t SQLDatabase::GiveUpLostRows() {
  const uint64_t lost = ReadExtent(profile).numRows - extent.numRows;
  if (lost == 0) return 0;
  OpenMainTable()->DeleteSums();
  ChangeRowNumbers(*this, [&] { KeepRows([](rownum_t) { return true; }); });
  return lost;
}

void SQLDatabase::Change(const KSQLQuery& query) {
  const std::string table = query.GetChangedTable();
  const bool removesEntries = query.queryType == KSQLQueryType::DeleteFrom && EqualsIgnoreCase(table, "main_table");
  if (!removesEntries && IsTableOfDatabase(*this, table))
    throw Error("$lang_messages.ERROR_TABLE_OF_DATABASE", {table});

  const DatabaseWriting writing(profile);
  Refresh();
  std::vector<bool> isRemoved;
  {
    const std::optional<DerivedTablesInUse> inUse = UseTables(*this, query);
    if (!removesEntries) {
      query.Execute(files);
      return;
    }
    isRemoved = query.FindRowsToDelete(files);
  }
  ChangeRowNumbers(*this, [&] { KeepRows([&](rownum_t row) { return !isRemoved[row]; }); });
  UpdateDerivedTables(*this);
  UpdateFieldIndices(*this);
}

std::unique_ptr<LocalFileTable> SQLDatabase::Query(const std::string& statement) {
  const KSQLQuery query(statement);
  if (!query.GetChangedTable().empty()) {
    Change(query);
    return nullptr;
  }
  std::unique_ptr<LocalFileTable> result;
  WithWholeTables(*this, [&] {
    const std::optional<DerivedTablesInUse> inUse = UseTables(*this, query);
    result = query.Execute(files);
  });
  return result;
}

void LookForNews(Profile& profile) {
  RunContext& ctx = profile.GetContext();
  std::string& lookedFor = ctx.State<DatabaseState>().lookedFor;
  if (!profile.IsMerged() || lookedFor == profile.GetName() || IsWritingDatabase(ctx)) return;
  lookedFor = profile.GetName();
  if (!SQLDatabase::IsBuilt(profile)) return;
  std::string& missing = ctx.State<DatabaseState>().missingNews;
  try {
    missing = FetchNews(profile);
  } catch (const Error& error) {  // what is here can be read all the same, such as with a full disk
    missing = GetErrorText(ctx, error);
  }
}

void CheckNews(RunContext& ctx) {
  const std::string missing = std::exchange(ctx.State<DatabaseState>().missingNews, "");
  if (!missing.empty()) throw PlainError(missing);
}

SQLDatabase& GetCurrentDatabase(RunContext& ctx) {
  DatabaseState& state = ctx.State<DatabaseState>();
  std::unique_ptr<SQLDatabase>& current = state.current;
  Profile& profile = GetCurrentProfile(ctx);
  if (current && current->IsReplaced()) state.replaced.push_back(std::move(current));
  if (!current || &current->GetProfile() != &profile) {
    LookForNews(profile);
    current = std::make_unique<SQLDatabase>(profile, DatabaseFiles::ReadOnly);
  }
  return *current;
}

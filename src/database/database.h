#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/file_lock.h"
#include "config/database_fields.h"
#include "config/item_levels.h"
#include "config/profile.h"
#include "engine/items/database_files.h"
#include "engine/tables/file_watch.h"
#include "engine/tables/local_file_table.h"
#include "net/sql/sql_connection.h"

struct KSQLQuery;

// The database of a profile, in tables of the program's own. All of it comes from main_table, which has a row for each
// log entry (see main_table.h).
//
// Where the profile names a database server of another kind, main_table lies there, and the table here has a hole in
// the place of its rows. These are here only while they are new, or needed for making other tables. The numbers of the
// rows that are a hole stand in a file of their own, changed under the lock of the derived tables.
//
// One process writes it while any number of others read. The file info.cfg says how many rows count, and is written
// last: an update that is at work, or was killed, changes nothing for readers.
class SQLDatabase {
 public:
  // Raises unless the profile has such a database.
  static void CheckKind(const Profile& profile);
  // Opens it. Raises when it was never built to its end. From now on the profile has the fields that the data was
  // stored with. Raises as well when log entries are lost, unless it is repaired: see GiveUpLostRows.
  SQLDatabase(Profile& profile, DatabaseFiles::Access access, bool isRepaired = false);
  // Makes a new one without rows. What was there before is gone: see NewDatabase for one that takes its place later.
  static std::unique_ptr<SQLDatabase> Create(Profile& profile);
  // Whether it can be opened.
  static bool IsBuilt(Profile& profile);
  // For an update. Raises when a build would replace entries that no log may have any more.
  static bool NeedsFirstBuild(Profile& profile);

  Profile& GetProfile() const { return profile; }
  RunContext& GetContext() const { return profile.GetContext(); }
  const DatabaseFieldSet& GetFields() const { return profile.GetDatabaseFields(); }
  DatabaseFiles& GetFiles() { return files; }
  ItemNums& GetItems(int field) { return files.GetItems(field); }
  // The number of an item, which is added when it is missing, after those above it: an item never has a smaller number
  // than these. Any thread may ask, but one at a time.
  uint32_t AddItem(int field, std::string_view item);
  // The same for one that the caller has looked for in vain.
  uint32_t AddMissingItem(int field, std::string_view item);

  // The rows of the main table that count, and the times of the first and the last entry among them (0 without one).
  struct Extent {
    uint64_t numRows = 0;
    int64_t firstTime = 0;
    int64_t lastTime = 0;

    void IncludeTimes(int64_t first, int64_t last);
  };
  static Extent ReadExtent(Profile& profile);
  const Extent& GetExtent() const { return extent; }
  // Another text whenever rows have got other numbers: after rows were removed, and in each new database. As it is on
  // the disk now.
  std::string ReadRowNumbering();
  uint64_t GetNumRows() const { return extent.numRows; }
  // Whether another one has taken its place since it was opened.
  bool IsReplaced() const { return watch.IsReplaced(); }
  // Takes notice of the rows that an update has added since the database was opened. Raises when it is replaced.
  void Refresh();
  static void WriteExtent(ConfigNode* info, const Extent& extent);
  // Notes it in the database's info, which the caller writes.
  void SetExtent(const Extent& newExtent);

  // Whether the profile names a server for its log entries.
  bool IsOnServer() const { return isOnServer; }
  // Connects when it is first asked for.
  SQLConnection& ConnectToServer();
  // The server that has rows of the main table which are not here; null when all are. It stays so while the derived
  // tables are in use.
  SQLConnection* GetServer();
  // How many rows the server has, from the first one on, as the database's info says. The caller writes that.
  uint64_t GetRowsOnServer();
  void SetRowsOnServer(uint64_t numRows);
  // With the lock of the derived tables, for all others: the first row that is here, and changing it.
  uint64_t GetFirstRowHere() const { return firstRowHere; }
  void BringRowsHere(uint64_t first);
  void LeaveRowsToServer();

  // For reading, with the rows that count: they are 0 where the server has them.
  std::unique_ptr<LocalFileTable> OpenMainTable();
  // Removes rows from the main table and numbers the others anew: see ChangeRowNumbers in derived_tables.h.
  void KeepRows(const std::function<bool(rownum_t)>& isKept);
  // Goes on without the log entries that a repaired database has lost, and returns their number.
  uint64_t GiveUpLostRows();
  // Runs a statement, with the tables that it reads up to date. Null when it gives no rows. "delete from main_table"
  // removes log entries; no other statement changes a table that the program makes itself.
  std::unique_ptr<LocalFileTable> Query(const std::string& statement);

 private:
  struct New {};
  SQLDatabase(Profile& profile, New);
  void Change(const KSQLQuery& query);
  void SetFirstRowHere(uint64_t row);

  friend class DerivedTablesInUse;
  friend void WithWholeTables(SQLDatabase& database, const std::function<void()>& work);

  Profile& profile;
  DatabaseFiles files;
  const std::vector<ItemLevels> levels;  // by field: only one thread may ask the profile
  FileWatch watch;
  Extent extent;
  bool isOnServer;
  bool isRepaired = false;
  uint64_t firstRowHere = 0;
  std::unique_ptr<SQLConnection> server;      // null until it is needed
  std::weak_ptr<FileLock> derivedTablesLock;  // of those who have the tables in use
};

// Has FetchNews done once for each context, where the profile is merged and has a database.
void LookForNews(Profile& profile);
// At the end of a command: raises when newer entries were missing.
void CheckNews(RunContext& ctx);

// The database of the current profile, for actions and built-ins that read it: opened when it is first asked for.
SQLDatabase& GetCurrentDatabase(RunContext& ctx);

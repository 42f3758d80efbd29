/*
 * Looks after the tables that a profile has on a database server, by means of a note in the
 * database's info that holds their place, their names and the data of a mark that stands on the
 * server too. ClaimServerTables is called before rows are sent: it compares note and mark, deletes
 * what is left from before, and writes both. UpdateServerTables sends the missing rows, and gives
 * up those of the main table here only at the end. Tables are deleted through DropTables, on
 * several connections at once and after a wait for a killed run.
 */
#include "database/server/server_tables.h"

#include <algorithm>
#include <set>

#include "base/errors.h"
#include "base/split_string.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/parallel_jobs.h"
#include "database/server/row_upload.h"
#include "database/server/server_main_table.h"
#include "database/server/server_mark.h"
#include "database/server/table_copies.h"
#include "database/server/upload_progress.h"
#include "net/sql/sql_table_loader.h"
#include "tasks/task_progress.h"

namespace {

// In the database's info, a group: its tables on a server, and the options of the profile that led there. Who may do so
// stands in the profile alone.
constexpr const char* noteName = "server";
constexpr const char* tablesOption = "tables";
constexpr const char* markOption = "mark";  // ServerMark::data
// What decides where the tables are. User name, password and timeout are left out, so that a new
// password does not make the tables count as lying elsewhere.
constexpr const char* placeOptions[] = {
    "type", "hostname", "socket", "dsn", "database_name", "sql_table_name_prefix", "sql_table_name_suffix"};

std::string GetServerOption(const Profile& profile, const std::string& option) {
  return std::string(profile.GetOption("database.options.server." + option));
}

ConfigNode* FindNote(Profile& profile) {
  return profile.GetDatabaseInfo().GetNode()->FindSubnode(noteName);
}

// The server that has the tables, wherever the profile leads now.
SQLServer GetNotedServer(Profile& profile, ConfigNode* note) {
  // The login goes into a copy, as the note itself is written to the disk with the database's
  // info.
  const OwnedNode options(note->Clone());
  for (const char* option : {"username", "password", "timeout"}) {
    SetNodeString(options.get(), option, GetServerOption(profile, option));
  }
  return GetSQLServer(profile.GetName(), options.get());
}

std::vector<sstring> GetNotedTables(ConfigNode* note) {
  return SplitString(OptionText(note, tablesOption), ",");
}

// Whether the statement changes one of the tables, or makes or deletes it.
bool Changes(std::string_view statement, const SQLServer& server, const std::vector<sstring>& tables) {
  if (ToLowerASCII(statement.substr(0, 6)) == "select") return false;  // other programs may take their time
  return std::ranges::any_of(tables, [&](const sstring& table) {
    const std::string name = server.GetFullTableName(table);
    // Keeps a name from being found inside a longer one: without a prefix, "sessions" does not
    // count in "drop view sessions_join", as an underscore follows it. At place 0 the place before
    // wraps around to the highest size_t, which is not below the size, so a name at the very start
    // is found too.
    auto isPartOfName = [&](size_t place) {
      return place < statement.size() &&
             (isalnum(static_cast<unsigned char>(statement[place])) || statement[place] == '_');
    };
    const size_t place = statement.find(name);
    return place != statement.npos && !isPartOfName(place - 1) && !isPartOfName(place + name.size());
  });
}

// A process that was killed may have left a statement at which the server is still at work. It would meet those that
// make the tables anew.
void WaitForKilledWriter(SQLConnection& connection, const std::vector<sstring>& tables) {
  if (connection.GetServer().type != SQLServerType::MySQL) return;
  const std::string name = ToLowerASCII(connection.GetServer().database);  // as some servers call it
  for (int attempts = 6000; attempts > 0; attempts--) {  // for a minute: then the server tells what is wrong
    auto processes = connection.Query("show full processlist");
    constexpr size_t database = 3, statement = 7;  // columns
    bool isAtWork = false;
    while (processes->FetchNextRow()) {
      isAtWork |= ToLowerASCII(processes->GetText(database)) == name &&
                  Changes(processes->GetText(statement), connection.GetServer(), tables);
    }
    if (!isAtWork) return;
    SleepMilliseconds(10);
  }
}

// The names come as a copy, from which those that do not exist are removed. The list is fetched
// after the wait, so that it has a table that the killed run's last statement was still making.
void DropTables(SQLConnection& server, std::vector<sstring> names) {
  WaitForKilledWriter(server, names);
  const std::set<std::string> existing = server.ListTables();
  std::erase_if(names, [&](const sstring& name) { return !existing.contains(name); });
  // The server waits for the disk after each table: side by side they take a quarter of the time.
  constexpr size_t numJobs = 8;
  std::vector<Job> jobs;
  for (size_t job = 0; job < std::min(names.size(), numJobs); job++) {
    // The job number is copied, since the loop changes it. All else is shared by reference and has
    // to live until the jobs are done.
    jobs.push_back([&, job] {
      const auto connection = SQLConnection::Connect(server.GetServer(), SQLConnection::ExistingDatabase);
      // Takes every eighth name from the job's own number on: of 20 names, job 3 takes 3, 11 and
      // 19. No two jobs meet at one name.
      for (size_t i = job; i < names.size(); i += numJobs) {
        const char* kind = names[i] == sessionsView ? "view " : "table ";
        connection->Run("drop " + (kind + connection->GetTableName(names[i])));
      }
    });
  }
  RunJobs(jobs);
}

// Those in a place to which the profile does not lead any more. It may not say who can get there.
void DropTablesElsewhere(Profile& profile, ConfigNode* note) {
  const SQLServer server = GetNotedServer(profile, note);
  try {
    DropTables(*SQLConnection::Connect(server, SQLConnection::ExistingDatabase), GetNotedTables(note));
  } catch (const Error& error) {
    ReportWarning(profile.GetContext(), "$lang_messages.MSG_SERVER_TABLES_STAY",
                  {server.database, server.GetName(), GetErrorText(profile.GetContext(), error)});
  }
}

void DeleteNote(Profile& profile) {
  if (ConfigNode* note = FindNote(profile)) profile.GetDatabaseInfo().GetNode()->DeleteSubnode(note);
}

// Starts from an empty note, so that options from before do not linger. The mark must not point
// into the old note, which is deleted first.
void WriteNote(Profile& profile, const SQLServer& server, std::string_view mark) {
  DeleteNote(profile);
  ConfigNode* note = AddSubnode(profile.GetDatabaseInfo().GetNode(), noteName);
  for (const char* option : placeOptions) SetNodeString(note, option, GetServerOption(profile, option));
  // The profile's own option may be empty. The note gets the name in use, which HasServerTables
  // compares with the profile's name in that case.
  SetNodeString(note, "database_name", server.database);
  SetNodeString(note, markOption, mark);
  std::string names;
  for (const std::string& name : GetServerTableNames(profile, server)) names += (names.empty() ? "" : ",") + name;
  SetNodeString(note, tablesOption, names);
  profile.GetDatabaseInfo().Write();
}

// Whether the profile leads to the tables: as it did when they were made, or by another name of the server.
bool LeadsToTables(Profile& profile) {
  // The options are compared first, which needs no connection. If the host is now written as an
  // address instead of a name, they differ, but the mark read there still equals the noted one.
  if (HasServerTables(profile)) return true;
  const std::string_view noted = OptionText(FindNote(profile), markOption);
  if (noted.empty() || GetSQLServerType(profile) == SQLServerType::Internal) return false;
  try {
    const auto server = SQLConnection::Connect(GetSQLServer(profile), SQLConnection::ExistingDatabase);
    const std::optional<ServerMark> mark = ServerMark::Read(*server);
    return mark && mark->data == noted;
  } catch (const SQLStatementError&) {  // there is no such database
    return false;
  }
}

// A database that has its entries here needs no tables on a server.
void DropUnneededTables(SQLDatabase& database) {
  ConfigNode* note = FindNote(database.GetProfile());
  if (!note) return;
  // The note is deleted after the tables: a run that is killed in between finds them noted the
  // next time and tries again.
  DropTablesElsewhere(database.GetProfile(), note);
  DeleteNote(database.GetProfile());
  database.SetRowsOnServer(0);
  database.GetProfile().GetDatabaseInfo().Write();
}

}  // namespace

void UpdateServerTables(SQLDatabase& database) {
  if (!database.IsOnServer()) return DropUnneededTables(database);
  const uint64_t rowsThere = database.GetRowsOnServer(), allRows = database.GetNumRows();
  // The rows of the main table are a part of their own, left out when none are missing. With 400
  // of 1,000 rows there, two parts are announced, and the first counts 600 rows.
  UploadProgress progress(database.GetContext(), serverTablesStep, rowsThere < allRows ? 2 : 1);
  {
    // The block ends this use of the derived tables before LockDerivedTables is called below.
    const DerivedTablesInUse inUse(database);
    if (rowsThere < allRows) {
      progress.StartPart(allRows - rowsThere);
      RowUpload(database, RowUpload::manyRows, &progress).Finish(allRows);
      database.GetProfile().GetDatabaseInfo().Write();
    }
    UpdateTableCopies(database, progress);
  }
  const FileLock lock = LockDerivedTables(database.GetProfile());
  // Has to come after the copies, since finding the changed sessions reads times from the main
  // table here.
  database.LeaveRowsToServer();
  FinishProgressStep(database.GetContext(), serverTablesStep);
}

bool HasServerTables(Profile& profile) {
  ConfigNode* note = FindNote(profile);
  return note && std::ranges::all_of(placeOptions, [&](const char* option) {
           std::string value = GetServerOption(profile, option);
           // An empty name stands for the profile's: a profile "web" without one matches a note
           // that says "web".
           if (value.empty() && option == std::string_view("database_name")) value = profile.GetName();
           return OptionText(note, option) == value;
         });
}

void RequireServerTables(Profile& profile) {
  if (LeadsToTables(profile)) return;
  const SQLServer server = GetNotedServer(profile, FindNote(profile));
  throw Error("$lang_messages.ERROR_ROWS_ON_SERVER", {profile.GetName(), server.database, server.GetName()});
}

void CheckServerIsFree(Profile& profile) {
  if (GetSQLServerType(profile) == SQLServerType::Internal) return;
  const SQLServer server = GetSQLServer(profile);
  const auto connection = SQLConnection::Connect(server, SQLConnection::CreateDatabase);
  const std::optional<ServerMark> mark = ServerMark::Read(*connection);
  // Tables with these names are taken for the profile's own if either the note fits or the mark on
  // the server belongs to the profile. The mark alone must do when a run was killed before it
  // wrote its note.
  if (!HasServerTables(profile) && !(mark && mark->BelongsTo(profile))) {
    const std::set<std::string> existing = connection->ListTables();
    for (const std::string& name : GetServerTableNames(profile, server)) {
      if (!existing.contains(name)) continue;
      throw Error("$lang_messages.ERROR_SQL_TABLE_EXISTS",
                  {server.GetName(), server.database, server.GetFullTableName(name), profile.GetName()});
    }
  }
  TryLoading(*connection);
}

void RequireNoLostFolder(Profile& profile) {
  if (GetSQLServerType(profile) == SQLServerType::Internal) return;
  const auto connection = SQLConnection::Connect(GetSQLServer(profile), SQLConnection::CreateDatabase);
  const std::optional<ServerMark> mark = ServerMark::Read(*connection);
  // The mark alone proves no entries, as ClaimServerTables writes it before rows are sent. So the
  // main table has to be there as well.
  if (!mark || !mark->BelongsTo(profile) || !connection->TableExists("main_table")) return;
  throw Error("$lang_messages.ERROR_FOLDER_OF_SERVER_TABLES_LOST",
              {profile.GetName(), connection->GetServer().GetName(), profile.GetMainDirectory()});
}

void ClaimServerTables(SQLDatabase& database) {
  Profile& profile = database.GetProfile();
  SQLConnection& connection = database.ConnectToServer();
  const bool areThere = LeadsToTables(profile);
  ConfigNode* note = FindNote(profile);
  if (areThere && database.GetRowsOnServer() > 0) {
    WaitForKilledWriter(connection, GetNotedTables(note));
    const std::string mark(OptionText(note, markOption));
    // The note is out of date when the server is reached by another name or when a field has come
    // or gone. It is then written anew with the same mark, and the tables stay.
    const bool isComplete =
        HasServerTables(profile) && GetNotedTables(note) == GetServerTableNames(profile, connection.GetServer());
    if (!mark.empty()) return isComplete ? void() : WriteNote(profile, connection.GetServer(), mark);
  } else {
    database.SetRowsOnServer(0);  // it gets all rows, which are here
    // Comes before anything is deleted, so that tables of others raise an error instead of being
    // dropped.
    CheckServerIsFree(profile);
    if (note && !areThere) DropTablesElsewhere(profile, note);
    // Both the noted names and the present ones are dropped: the note may list tables of a field
    // that is gone, and a killed run may have made tables that the note does not list.
    std::vector<sstring> old = note && areThere ? GetNotedTables(note) : std::vector<sstring>();
    for (const std::string& name : GetServerTableNames(profile, connection.GetServer())) {
      if (std::ranges::find(old, name) == old.end()) old.push_back(name);
    }
    std::erase(old, ServerMark::table);  // who is killed here still finds it
    DropTables(connection, old);
  }
  // Reached with new tables, and also with old ones whose note has no mark. Server and note get
  // the same data, which LeadsToTables compares.
  const ServerMark mark = ServerMark::New(profile);
  mark.Write(connection);
  WriteNote(profile, connection.GetServer(), mark.data);
}

// The mark is copied along, so the new database is found to lead to the same tables. The server is
// not asked, and the old note stays.
void PassServerTables(Profile& profile, Profile& newProfile) {
  ConfigNode* note = FindNote(profile);
  if (!note) return;
  ConfigNode* newNote = AddSubnode(newProfile.GetDatabaseInfo().GetNode(), noteName);
  for (ConfigNode* option : note->Subnodes()) SetNodeString(newNote, option->GetName(), option->GetText());
}

void DropServerTables(Profile& profile) {
  ConfigNode* note = FindNote(profile);
  if (!note) return;
  if (!LeadsToTables(profile)) return DropTablesElsewhere(profile, note);
  const auto connection = SQLConnection::Connect(GetSQLServer(profile), SQLConnection::CreateDatabase);
  SetNodeBool(profile.GetDatabaseInfo().GetNode(), "initial_build_done", false);  // readers are told so
  profile.GetDatabaseInfo().Write();
  DropTables(*connection, GetNotedTables(note));
}

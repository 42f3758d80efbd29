#include "database/server/server_tables.h"

#include <algorithm>
#include <set>

#include "base/errors.h"
#include "base/regexp.h"
#include "base/split_string.h"
#include "base/system_facts.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/parallel_jobs.h"
#include "database/server/row_upload.h"
#include "database/server/server_main_table.h"
#include "database/server/server_mark.h"
#include "database/server/table_copies.h"
#include "net/sql/sql_table_loader.h"
#include "tasks/task_progress.h"

namespace {

// In the database's info, a group: its tables on a server, and the options of the profile that led there. Who may do so
// stands in the profile alone.
constexpr const char* noteName = "server";
constexpr const char* tablesOption = "tables";
constexpr const char* markOption = "mark";  // ServerMark::data
constexpr const char* placeOptions[] = {
    "type", "hostname", "socket", "dsn", "database_name", "sql_table_name_prefix", "sql_table_name_suffix"};

std::string GetServerOption(RunContext& ctx, const Profile& profile, const std::string& option) {
  return std::string(profile.GetOption(ctx, "database.options.server." + option));
}

ConfigNode* FindNote(RunContext& ctx, Profile& profile) {
  return profile.GetDatabaseInfo().GetNode(ctx)->FindSubnode(ctx, noteName);
}

// The server that has the tables, wherever the profile leads now.
SQLServer GetNotedServer(RunContext& ctx, Profile& profile, ConfigNode* note) {
  const OwnedNode options(ctx, note->Clone(ctx));
  for (const char* option : {"username", "password", "timeout"}) {
    SetNodeString(ctx, options.get(), option, GetServerOption(ctx, profile, option));
  }
  return GetSQLServer(ctx, profile.GetName(), options.get());
}

std::vector<sstring> GetNotedTables(RunContext& ctx, ConfigNode* note) {
  return SplitString(OptionText(ctx, note, tablesOption), ",");
}

// Whether the statement changes one of the tables, or makes or deletes it.
bool Changes(std::string_view statement, const SQLServer& server, const std::vector<sstring>& tables) {
  if (ToLowerASCII(statement.substr(0, 6)) == "select") return false;  // other programs may take their time
  return std::ranges::any_of(tables, [&](const sstring& table) {
    const std::string name = server.GetFullTableName(table);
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

void DropTables(SQLConnection& server, std::vector<sstring> names) {
  WaitForKilledWriter(server, names);
  const std::set<std::string> existing = server.ListTables();
  std::erase_if(names, [&](const sstring& name) { return !existing.contains(name); });
  // The server waits for the disk after each table: side by side they take a quarter of the time.
  constexpr size_t numJobs = 8;
  std::vector<Job> jobs;
  for (size_t job = 0; job < std::min(names.size(), numJobs); job++) {
    jobs.push_back([&, job](RunContext& ctx) {
      const auto connection = SQLConnection::Connect(ctx, server.GetServer(), SQLConnection::ExistingDatabase);
      for (size_t i = job; i < names.size(); i += numJobs) {
        connection->Run("drop table " + connection->GetTableName(names[i]));
      }
    });
  }
  RunJobs(jobs);
}

// Those in a place to which the profile does not lead any more. It may not say who can get there.
void DropTablesElsewhere(RunContext& ctx, Profile& profile, ConfigNode* note) {
  const SQLServer server = GetNotedServer(ctx, profile, note);
  try {
    DropTables(*SQLConnection::Connect(ctx, server, SQLConnection::ExistingDatabase), GetNotedTables(ctx, note));
  } catch (const Error& error) {
    ReportWarning(ctx, "$lang_messages.MSG_SERVER_TABLES_STAY",
                  {server.database, server.GetName(), GetErrorText(ctx, error)});
  }
}

void DeleteNote(RunContext& ctx, Profile& profile) {
  if (ConfigNode* note = FindNote(ctx, profile)) profile.GetDatabaseInfo().GetNode(ctx)->DeleteSubnode(ctx, note);
}

void WriteNote(RunContext& ctx, Profile& profile, const SQLServer& server, std::string_view mark) {
  DeleteNote(ctx, profile);
  ConfigNode* note = AddSubnode(ctx, profile.GetDatabaseInfo().GetNode(ctx), noteName);
  for (const char* option : placeOptions) SetNodeString(ctx, note, option, GetServerOption(ctx, profile, option));
  SetNodeString(ctx, note, "database_name", server.database);
  SetNodeString(ctx, note, markOption, mark);
  std::string names;
  for (const std::string& name : GetServerTableNames(ctx, profile, server)) names += (names.empty() ? "" : ",") + name;
  SetNodeString(ctx, note, tablesOption, names);
  profile.GetDatabaseInfo().Write(ctx);
}

// Whether the profile leads to the tables: as it did when they were made, or by another name of the server.
bool LeadsToTables(RunContext& ctx, Profile& profile) {
  if (HasServerTables(ctx, profile)) return true;
  const std::string_view noted = OptionText(ctx, FindNote(ctx, profile), markOption);
  if (noted.empty() || GetSQLServerType(ctx, profile) == SQLServerType::Internal) return false;
  try {
    const auto server = SQLConnection::Connect(ctx, GetSQLServer(ctx, profile), SQLConnection::ExistingDatabase);
    const std::optional<ServerMark> mark = ServerMark::Read(*server);
    return mark && mark->data == noted;
  } catch (const SQLStatementError&) {  // there is no such database
    return false;
  }
}

// A database that has its entries here needs no tables on a server.
void DropUnneededTables(RunContext& ctx, SQLDatabase& database) {
  ConfigNode* note = FindNote(ctx, database.GetProfile());
  if (!note) return;
  DropTablesElsewhere(ctx, database.GetProfile(), note);
  DeleteNote(ctx, database.GetProfile());
  database.SetRowsOnServer(ctx, 0);
  database.GetProfile().GetDatabaseInfo().Write(ctx);
}

}  // namespace

void UpdateServerTables(RunContext& ctx, SQLDatabase& database) {
  if (!database.IsOnServer()) return DropUnneededTables(ctx, database);
  StartProgressStep(ctx, serverTablesStep, 1);
  {
    const DerivedTablesInUse inUse(ctx, database);
    if (database.GetRowsOnServer(ctx) < database.GetNumRows()) {
      RowUpload(ctx, database).Finish(ctx, database.GetNumRows());
      database.GetProfile().GetDatabaseInfo().Write(ctx);
    }
    UpdateTableCopies(ctx, database);
  }
  const FileLock lock = LockDerivedTables(ctx, database.GetProfile());
  database.LeaveRowsToServer(ctx);
  FinishProgressStep(ctx, serverTablesStep);
}

bool HasServerTables(RunContext& ctx, Profile& profile) {
  ConfigNode* note = FindNote(ctx, profile);
  return note && std::ranges::all_of(placeOptions, [&](const char* option) {
           std::string value = GetServerOption(ctx, profile, option);
           if (value.empty() && option == std::string_view("database_name")) value = profile.GetName();
           return OptionText(ctx, note, option) == value;
         });
}

void RequireServerTables(RunContext& ctx, Profile& profile) {
  if (LeadsToTables(ctx, profile)) return;
  const SQLServer server = GetNotedServer(ctx, profile, FindNote(ctx, profile));
  throw Error("$lang_messages.ERROR_ROWS_ON_SERVER", {profile.GetName(), server.database, server.GetName()});
}

void CheckServerIsFree(RunContext& ctx, Profile& profile) {
  if (GetSQLServerType(ctx, profile) == SQLServerType::Internal) return;
  const SQLServer server = GetSQLServer(ctx, profile);
  const auto connection = SQLConnection::Connect(ctx, server, SQLConnection::CreateDatabase);
  const std::optional<ServerMark> mark = ServerMark::Read(*connection);
  if (!HasServerTables(ctx, profile) && !(mark && mark->BelongsTo(profile))) {
    const std::set<std::string> existing = connection->ListTables();
    for (const std::string& name : GetServerTableNames(ctx, profile, server)) {
      if (!existing.contains(name)) continue;
      throw Error("$lang_messages.ERROR_SQL_TABLE_EXISTS",
                  {server.GetName(), server.database, server.GetFullTableName(name), profile.GetName()});
    }
  }
  TryLoading(ctx, *connection);
}

void RequireNoLostFolder(RunContext& ctx, Profile& profile) {
  if (GetSQLServerType(ctx, profile) == SQLServerType::Internal) return;
  const auto connection = SQLConnection::Connect(ctx, GetSQLServer(ctx, profile), SQLConnection::CreateDatabase);
  const std::optional<ServerMark> mark = ServerMark::Read(*connection);
  if (!mark || !mark->BelongsTo(profile) || !connection->TableExists("main_table")) return;
  throw Error("$lang_messages.ERROR_FOLDER_OF_SERVER_TABLES_LOST",
              {profile.GetName(), connection->GetServer().GetName(), profile.GetMainDirectory(ctx)});
}

void ClaimServerTables(RunContext& ctx, SQLDatabase& database) {
  Profile& profile = database.GetProfile();
  SQLConnection& connection = database.ConnectToServer(ctx);
  const bool areThere = LeadsToTables(ctx, profile);
  ConfigNode* note = FindNote(ctx, profile);
  if (areThere && database.GetRowsOnServer(ctx) > 0) {
    WaitForKilledWriter(connection, GetNotedTables(ctx, note));
    const std::string mark(OptionText(ctx, note, markOption));
    if (!mark.empty())
      return HasServerTables(ctx, profile) ? void() : WriteNote(ctx, profile, connection.GetServer(), mark);
  } else {
    database.SetRowsOnServer(ctx, 0);  // it gets all rows, which are here
    CheckServerIsFree(ctx, profile);
    if (note && !areThere) DropTablesElsewhere(ctx, profile, note);
    std::vector<sstring> old = note && areThere ? GetNotedTables(ctx, note) : std::vector<sstring>();
    for (const std::string& name : GetServerTableNames(ctx, profile, connection.GetServer())) {
      if (std::ranges::find(old, name) == old.end()) old.push_back(name);
    }
    std::erase(old, ServerMark::table);  // who is killed here still finds it
    DropTables(connection, old);
  }
  const ServerMark mark = ServerMark::New(profile);
  mark.Write(ctx, connection);
  WriteNote(ctx, profile, connection.GetServer(), mark.data);
}

void CheckServerStatement(RunContext& ctx, SQLDatabase& database, std::string_view statement) {
  // Up to the name of the table, which may have that of the database in front and quotes around it.
  static const Regexp change(
      "^ *(delete +from|truncate +table|truncate|(drop|alter|create|rename) +table|insert +into|replace +into|update)"
      " +(if +(not +)?exists +)?([^ (;]*[.])?[\"`[]?([a-z0-9_]+)",
      true);
  constexpr size_t tableGroup = 6;
  std::string words(statement);
  std::ranges::replace_if(
      words, [](unsigned char c) { return isspace(c); }, ' ');
  RegexpMatch match;
  if (!change.Search(words, match) || match.Start(0) != 0) return;
  const std::string table = ToLowerASCII(match[tableGroup]);
  const SQLServer& server = database.ConnectToServer(ctx).GetServer();
  for (const std::string& own : GetServerTableNames(ctx, database.GetProfile(), server)) {
    if (server.GetFullTableName(own) == table) throw Error("$lang_messages.ERROR_TABLE_ON_SERVER", {table});
  }
}

void PassServerTables(RunContext& ctx, Profile& profile, Profile& newProfile) {
  ConfigNode* note = FindNote(ctx, profile);
  if (!note) return;
  ConfigNode* newNote = AddSubnode(ctx, newProfile.GetDatabaseInfo().GetNode(ctx), noteName);
  for (ConfigNode* option : note->Subnodes(ctx)) SetNodeString(ctx, newNote, option->GetName(), option->GetText(ctx));
}

void DropServerTables(RunContext& ctx, Profile& profile) {
  ConfigNode* note = FindNote(ctx, profile);
  if (!note) return;
  if (!LeadsToTables(ctx, profile)) return DropTablesElsewhere(ctx, profile, note);
  const auto connection = SQLConnection::Connect(ctx, GetSQLServer(ctx, profile), SQLConnection::CreateDatabase);
  SetNodeBool(ctx, profile.GetDatabaseInfo().GetNode(ctx), "initial_build_done", false);  // readers are told so
  profile.GetDatabaseInfo().Write(ctx);
  DropTables(*connection, GetNotedTables(ctx, note));
}

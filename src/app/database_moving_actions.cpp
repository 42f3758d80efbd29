// The actions that write the database of a profile as text and read it back, here or on another machine.

#include <filesystem>

#include "app/actions.h"
#include "app/database_operation.h"
#include "base/errors.h"
#include "config/display_format.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/sql_names.h"
#include "config/task_files.h"
#include "database/database.h"
#include "database/moving/database_export.h"
#include "database/moving/database_import.h"
#include "database/moving/export_folder.h"
#include "database/moving/older_export.h"
#include "database/server/server_tables.h"
#include "tasks/database_writing.h"
#include "tasks/task_progress.h"

namespace {

// Reads the option for the directory; an empty value counts as none. The purpose completes the
// error message, so each action says what its directory is for.
std::string GetDirectoryOption(RunContext& ctx, const char* purpose) {
  const std::string directory(OptionText(ctx.processState.commandLine, "directory"));
  if (directory.empty())
    throw PlainError(std::string("You must specify the directory ") + purpose + " with -d {pathname}");
  // The path is made absolute from the working directory and tidied as text only: run in /home/a,
  // "../out/./x" becomes "/home/out/x". The folder need not exist, and symbolic links stay
  // unresolved.
  return std::filesystem::absolute(directory).lexically_normal().string();
}

// Registers its own task instead of going through RunOnDatabase: the database is opened read-only,
// so the write lock, the recorded outcome and the mail of that function are not used here.
void ExportDatabaseAction(RunContext& ctx) {
  const std::string directory = GetDirectoryOption(ctx, "to export to");
  Profile& profile = GetCurrentProfile(ctx);
  RegisterTask(ctx);
  DefineProgressSteps(ctx, {itemExportStep, tableExportStep});
  SQLDatabase database(profile, DatabaseFiles::ReadOnly);
  ExportDatabase(database, directory);
  const std::string profileFile =
      std::filesystem::absolute(GetLogAnalysisInfoDirectory() + "profiles/" + std::string(profile.GetName()) + ".cfg");
  PrintResult(ctx, GetMessageText(ctx, "$lang_admin.log.export_database_description",
                                  {FormatIntegerWithDividers(ctx, database.GetNumRows()), directory, profileFile}));
}

// Directory and profile are settled before RunOnDatabase, so a missing -d fails before a task is
// registered or the lock is asked for.
void ImportDatabaseAction(RunContext& ctx) {
  const std::string directory = GetDirectoryOption(ctx, "to import from");
  Profile& profile = GetCurrentProfile(ctx);
  RunOnDatabase(profile, [&] {
    DefineProgressSteps(ctx, GetImportSteps());
    const ImportResult result = ImportDatabase(profile, directory);
    PrintResult(ctx, GetMessageText(ctx, "$lang_admin.log.import_database_description",
                                    {FormatIntegerWithDividers(ctx, result.numRows), directory}));
    // Comes after the result, since an import without log data is still a finished import: it
    // warns and does not throw.
    if (!result.knowsLogData) ReportWarning(ctx, "$lang_messages.MSG_IMPORT_WITHOUT_LOG_DATA", {directory});
  });
}

// The database of version 7 on a MySQL server, which can have had its name from the profile.
std::string GetOlderServerDatabase(const Profile& profile) {
  const std::string_view name = OptionText(profile.GetContext().processState.commandLine, "sql_database_name");
  // Two quote characters as the whole value count as no name, just like an empty one; the database
  // name of the server settings is used then.
  if (!name.empty() && name != "\"\"") return std::string(name);
  return GetSQLServer(profile).database;
}

// Chooses the export by the server type of the profile: for MySQL it also gets the name of the old
// database, for any other type, the internal one included, only the two folders.
OlderExportResult ExportOlder(Profile& profile, const std::string& directory, const std::string& exportFolder) {
  if (GetSQLServerType(profile) != SQLServerType::MySQL) return ExportOlderDatabase(profile, directory, exportFolder);
  CheckServerIsFree(profile);  // the old tables may be in the place of the new ones
  return ExportOlderServerDatabase(profile, directory, GetOlderServerDatabase(profile), exportFolder);
}

// Goes by way of an export: the old database is written as text to a folder, and that folder is
// imported as by import_database. Both halves run in one RunOnDatabase, so they share one task and
// one outcome.
void ConvertDatabase7To8Action(RunContext& ctx) {
  const std::string directory = GetDirectoryOption(ctx, "of the database to convert");
  Profile& profile = GetCurrentProfile(ctx);
  RunOnDatabase(profile, [&] {
    std::vector<std::string> steps = GetImportSteps();
    // The steps are defined once for both halves, in the order of the work: import steps A and B
    // become item export, table export, A, B.
    steps.insert(steps.begin(), {itemExportStep, tableExportStep});
    DefineProgressSteps(ctx, steps);
    const std::string exportFolder = profile.GetDatabaseDirectory() + "v7export";
    const OlderExportResult exported = ExportOlder(profile, directory, exportFolder);
    // The fields of the profile may have changed since: those of its database stay, as in each update.
    std::error_code error;
    // Compares the folders themselves and not their spelling, so a link to the database directory
    // matches too. With the error argument a missing folder gives false instead of an exception,
    // and the snapshot is not loaded.
    if (std::filesystem::equivalent(directory, profile.GetDatabaseDirectory(), error))
      profile.GetDatabaseInfo().LoadConfigSnapshot();
    const ImportResult result = ImportDatabase(profile, exportFolder);
    PrintResult(ctx, GetMessageText(ctx, "$lang_admin.log.convert_database_7_to_8_description",
                                    {FormatIntegerWithDividers(ctx, result.numRows), exportFolder}));
    if (exported.numMissingItems > 0)
      ReportWarning(ctx, "$lang_messages.MSG_OLDER_ITEMS_MISSING", {std::to_string(exported.numMissingItems)});
    if (!exported.knowsLogData) ReportWarning(ctx, "$lang_messages.MSG_IMPORT_WITHOUT_LOG_DATA", {directory});
  });
}

// Version 8 needs no other tables on a server than version 7.0: it is enough that the database can be opened.
void Convert70DatabaseAction(RunContext& ctx) {
  Profile& profile = GetCurrentProfile(ctx);
  // Refused before a task is registered or the database is opened for writing.
  if (GetSQLServerType(profile) == SQLServerType::Internal)
    throw PlainError("Database conversion is only support (and only necessary) when using MySQL");
  RegisterTask(ctx);
  // Needs a name to last until the function ends. The SQLDatabase below is a temporary, so it is
  // gone before this object is.
  const DatabaseWriting writing(profile);
  SQLDatabase(profile, DatabaseFiles::ReadWrite).ConnectToServer();
}

// Always throws. The indices of the profile only decide how the message begins; the advice to
// export and import follows in both cases.
void MergeDatabaseAction(RunContext& ctx) {
  const bool isObsolete = HasFieldIndices(GetCurrentProfile(ctx));
  throw PlainError(std::string(isObsolete ? "Internal: MergeDatabase() called, but is obsolete"
                                          : "Database merge is not supported in SQL") +
                   ". To bring a database here from another machine, use export_database there and import_database "
                   "here");
}

// The two actions that call ImportDatabase are marked as rebuilding the database; the other three
// keep the default.
const ActionFamily databaseMovingActions({
    {"export_database", "ed", ExportDatabaseAction},
    {"import_database", "id", ImportDatabaseAction, DatabaseChange::Rebuilds},
    {"convert_database_7_to_8", "cd7t8", ConvertDatabase7To8Action, DatabaseChange::Rebuilds},
    {"convert_70_database", "c70d", Convert70DatabaseAction},
    {"merge_database", "md", MergeDatabaseAction},
});

}  // namespace

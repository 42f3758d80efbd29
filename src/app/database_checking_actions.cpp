// The actions that look after the files of a database: how large they are, and whether they are whole.

#include "app/actions.h"
#include "app/stale_reports.h"
#include "base/debug_output.h"
#include "base/errors.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"
#include "config/sql_names.h"
#include "config/task_files.h"
#include "database/database.h"
#include "database/database_checks.h"
#include "database/database_statistics.h"
#include "database/upkeep.h"
#include "tasks/database_writing.h"

namespace {

// Databases that have their log entries on a server are the server's to check.
Profile& GetProfileWithOwnFiles(RunContext& ctx, const char* what) {
  Profile& profile = GetCurrentProfile(ctx);
  // The caller's text brings subject and verb, as in "Database statistics are", and the rest of
  // the sentence is added here.
  if (GetSQLServerType(profile) != SQLServerType::Internal)
    throw PlainError(std::string(what) + " not available for MySQL databases");
  return profile;
}

void PrintDatabaseStatisticsAction(RunContext& ctx) {
  // Called only for its check, before the database is opened; the profile is not needed here.
  GetProfileWithOwnFiles(ctx, "Database statistics are");
  PrintDatabaseStatistics(GetCurrentDatabase(ctx), OutputStream());
  OutputStream().flush();
}

std::string_view GetCheckOption(RunContext& ctx, const char* name) {
  return OptionText(ctx.processState.volatileNode, name);
}

// Repairs when "-volatile.repair true" says so. Errors that stay make the action fail.
void RunCheck(Profile& profile, const std::function<uint64_t(const DatabaseCheck&)>& run) {
  // Both ways hand the same check function a database, a flag for repairing and the output stream.
  // Without repair it gets the current database; with repair it gets one opened here for writing.
  RunContext& ctx = profile.GetContext();
  if (!OptionBool(ctx.processState.volatileNode, "repair", false)) {
    const uint64_t errors = run({GetCurrentDatabase(ctx), false, OutputStream()});
    // The findings are flushed before the error is raised, so they are out ahead of it.
    OutputStream().flush();
    if (errors > 0) throw Error("$lang_messages.ERROR_CHECK_FOUND_ERRORS");
  } else {
    RegisterTask(ctx);
    // Taken before the reports are deleted and the files opened, so that the whole repair happens
    // under the lock.
    LockDatabaseForWriting(profile);
    // The actions below declare no change, because a mere check makes none. A repair does change
    // the data, so it has to delete what was made from the older data itself.
    DeleteStaleReports(profile, DatabaseChange::Rebuilds);
    SQLDatabase database(profile, DatabaseFiles::ReadWrite, true);
    // Done before the check, which then works on the database without these rows. Nothing is
    // printed when none were lost.
    if (const uint64_t lost = database.GiveUpLostRows())
      OutputStream() << "!!! Log entries that the disk has lost: " << lost << "\n";
    run({database, true, OutputStream()});
    // Comes after the repair, so that the tables are updated from the repaired data.
    UpdateAllTables(database);
    OutputStream().flush();
  }
}

void CheckMainTableAction(RunContext& ctx) {
  Profile& profile = GetProfileWithOwnFiles(ctx, "Database main table integrity checking is");
  // Fits RunCheck as it is. The other two checks need a lambda, because they take a further
  // argument from the options.
  RunCheck(profile, CheckMainTable);
}

void CheckXrefTablesAction(RunContext& ctx) {
  Profile& profile = GetProfileWithOwnFiles(ctx, "Database xref integrity checking is");
  RunCheck(profile, [&](const DatabaseCheck& check) {
    // The option is read when the check runs, after RunCheck has opened the database.
    return CheckXrefTables(check, GetCheckOption(ctx, "check_only_xref_group"));
  });
}

void CheckItemsAction(RunContext& ctx) {
  Profile& profile = GetProfileWithOwnFiles(ctx, "Database itemnums integrity checking is");
  RunCheck(profile,
           [&](const DatabaseCheck& check) { return CheckItems(check, GetCheckOption(ctx, "check_only_dbfield")); });
}

// None of these gives a change or the use of filters, so both keep their defaults.
const ActionFamily databaseCheckingActions({
    {"print_database_statistics", "pds", PrintDatabaseStatisticsAction},
    {"check_main_table_integrity", "cmti", CheckMainTableAction},
    {"check_cross_reference_tables_integrity", "ccrti", CheckXrefTablesAction},
    {"check_itemnums_integrity", "cii", CheckItemsAction},
});

}  // namespace

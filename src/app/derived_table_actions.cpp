// The actions that bring the tables of a database up to date, or make them anew, without reading log data.

#include "app/actions.h"
#include "base/errors.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "database/database.h"
#include "database/derived_tables.h"
#include "database/field_indices.h"
#include "database/server/server_main_table.h"
#include "database/server/server_tables.h"
#include "database/server/table_copies.h"
#include "database/upkeep.h"
#include "database/xref_groups.h"
#include "tasks/database_writing.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"

namespace {

std::string_view GetCommandLineOption(RunContext& ctx, const char* name) {
  return OptionText(ctx.processState.commandLine, name);
}

bool IsRebuildForced(RunContext& ctx) {
  return OptionBool(ctx.processState.commandLine, "force_rebuild", false);
}

// The lock is taken before the database is opened, so that it is not opened for writing while
// another holder of the lock is at work. The task is registered first.
SQLDatabase OpenForWriting(Profile& profile) {
  RegisterTask(profile.GetContext());
  LockDatabaseForWriting(profile);
  return SQLDatabase(profile, DatabaseFiles::ReadWrite);
}

// Brings all tables up to date, not just the one named. A forced rebuild works by forgetting the
// named tables beforehand; without it, naming one only checks that it exists.
void UpdateTables(SQLDatabase& database) {
  DefineProgressSteps(database.GetContext(), GetUpkeepSteps(database.GetProfile()));
  UpdateAllTables(database);
}

void UpdateCrossReferenceTableAction(RunContext& ctx) {
  const std::string_view wanted = GetCommandLineOption(ctx, "cross_reference_table");
  if (wanted.empty()) throw PlainError("You must specify a cross-reference table (with -crt)");
  SQLDatabase database = OpenForWriting(GetCurrentProfile(ctx));
  const size_t numGroups = GetXrefGroupCount(database.GetProfile());
  // "all" counts as found even when the profile has no groups, so it never ends in the error
  // below.
  bool isFound = wanted == "all";
  for (size_t group = 0; group < numGroups; group++) {
    // Compared as text: with 3 groups "0", "1" and "2" match, while "3" and "02" do not.
    if (wanted != "all" && wanted != std::to_string(group)) continue;
    isFound = true;
    if (IsRebuildForced(ctx)) ForgetXrefTable(database, group);
  }
  // Nothing is forgotten or updated by then, since only a match gets that far.
  if (!isFound) {
    throw PlainError("There is no cross-reference table '" + std::string(wanted) + "'. Use \"all\" or a number below " +
                     std::to_string(numGroups));
  }
  UpdateTables(database);
}

// Writes its defaults into the command line, where the update action reads them, so they must be
// set before the call. A table that the user named stays chosen.
void RebuildCrossReferenceTablesAction(RunContext& ctx) {
  SetNodeBool(ctx.processState.commandLine, "force_rebuild", true);
  if (GetCommandLineOption(ctx, "cross_reference_table").empty())
    SetNodeString(ctx.processState.commandLine, "cross_reference_table", "all");
  UpdateCrossReferenceTableAction(ctx);
}

int FindNamedField(SQLDatabase& database, std::string_view name) {
  const int field = database.GetFields().FindField(name);
  if (field == -1) throw PlainError("Unknown database field '" + std::string(name) + "'");
  return field;
}

void UpdateHierarchyTablesAction(RunContext& ctx) {
  const std::string_view name = GetCommandLineOption(ctx, "field_name");
  if (name.empty()) throw PlainError("You must specify a field name (with -fn)");
  SQLDatabase database = OpenForWriting(GetCurrentProfile(ctx));
  const int field = FindNamedField(database, name);
  if (IsRebuildForced(ctx)) {
    ForgetHierarchy(database, field);
    // This call names no field: the copies on the server are forgotten as a whole, not only those
    // for the field.
    if (database.IsOnServer()) ForgetTableCopies(database);
  }
  UpdateTables(database);
}

// Has no default for the field, unlike the cross-reference tables: without -fn the update action
// throws.
void RebuildHierarchiesAction(RunContext& ctx) {
  SetNodeBool(ctx.processState.commandLine, "force_rebuild", true);
  UpdateHierarchyTablesAction(ctx);
}

void RebuildIndicesAction(RunContext& ctx) {
  SQLDatabase database = OpenForWriting(GetCurrentProfile(ctx));
  const DatabaseFieldSet& fields = database.GetFields();
  const std::string_view wanted = GetCommandLineOption(ctx, "field_name");
  // Called only for its error. A misspelt name would otherwise remove every column below, and the
  // action would report success with nothing done.
  if (!wanted.empty()) FindNamedField(database, wanted);
  std::vector<MainTableColumn> columns = GetIndexedColumns(fields);
  // Without a name all indexed columns stay. A known field that has no index leaves the list
  // empty, and the action then ends normally without making one.
  std::erase_if(columns, [&](const MainTableColumn& column) {
    return !wanted.empty() && wanted != fields.GetField(column.field).GetName();
  });
  StartProgressStep(ctx, indexingStep, static_cast<double>(columns.size()));
  if (database.IsOnServer()) {
    // On a server each column is indexed by a call of its own; the files take the whole list at
    // once.
    for (const MainTableColumn& column : columns) IndexServerColumn(database.ConnectToServer(), column);
  } else {
    MakeFieldIndices(database, columns);
  }
  FinishProgressStep(ctx, indexingStep);
  SetOperationResult(ctx, GetMessageText(ctx, "$lang_admin.log.rebuild_database_indices_data_description"));
}

const ActionFamily derivedTableActions({
    {"update_cross_reference_table", "ucrt", UpdateCrossReferenceTableAction},
    {"rebuild_cross_reference_tables", "rcrt", RebuildCrossReferenceTablesAction},
    {"update_database_hierarchy_tables", "udht", UpdateHierarchyTablesAction},
    {"rebuild_database_hierarchies", "rdh", RebuildHierarchiesAction},
    {"rebuild_database_indices", "rdi", RebuildIndicesAction},
});

}  // namespace

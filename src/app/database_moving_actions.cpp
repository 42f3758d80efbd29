// The actions that write the database of a profile as text and read it back, here or on another machine.

#include <filesystem>

#include "app/actions.h"
#include "app/database_operation.h"
#include "base/errors.h"
#include "config/installation.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "database/database.h"
#include "database/moving/database_export.h"
#include "database/moving/database_import.h"
#include "tasks/task_progress.h"

namespace {

std::string GetDirectoryOption(RunContext& ctx, const char* direction) {
  const std::string directory(OptionText(ctx, ctx.processState.commandLine, "directory"));
  if (directory.empty())
    throw PlainError(std::string("You must specify the directory to ") + direction + " with -d {pathname}");
  return std::filesystem::absolute(directory).lexically_normal().string();
}

void ExportDatabaseAction(RunContext& ctx) {
  const std::string directory = GetDirectoryOption(ctx, "export to");
  Profile& profile = GetCurrentProfile(ctx);
  RegisterTask(ctx);
  DefineProgressSteps(ctx, GetExportSteps());
  SQLDatabase database(ctx, profile, DatabaseFiles::ReadOnly);
  ExportDatabase(ctx, database, directory);
  const std::string profileFile =
      std::filesystem::absolute(GetLogAnalysisInfoDirectory() + "profiles/" + std::string(profile.GetName()) + ".cfg");
  PrintResult(ctx, GetMessageText(ctx, "$lang_admin.log.export_database_description",
                                  {std::to_string(database.GetNumRows()), directory, profileFile}));
}

void ImportDatabaseAction(RunContext& ctx) {
  const std::string directory = GetDirectoryOption(ctx, "import from");
  Profile& profile = GetCurrentProfile(ctx);
  RunOnDatabase(ctx, profile, [&] {
    DefineProgressSteps(ctx, GetImportSteps());
    const ImportResult result = ImportDatabase(ctx, profile, directory);
    PrintResult(ctx, GetMessageText(ctx, "$lang_admin.log.import_database_description",
                                    {std::to_string(result.numRows), directory}));
    if (!result.knowsLogData) ReportWarning(ctx, "$lang_messages.MSG_IMPORT_WITHOUT_LOG_DATA", {directory});
  });
}

const ActionFamily actions({
    {"export_database", "ed", ExportDatabaseAction},
    {"import_database", "id", ImportDatabaseAction, DatabaseChange::Rebuilds},
});

}  // namespace

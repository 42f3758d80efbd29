// The action that reads the logs of a profile and prints the entries instead of storing them.

#include "app/actions.h"
#include "base/errors.h"
#include "config/profile.h"
#include "config/task_files.h"
#include "loading/entry_printer.h"
#include "loading/log_reading.h"
#include "tasks/task_progress.h"

static void ProcessLogsAction(RunContext& ctx) {
  Profile& profile = GetCurrentProfile(ctx);
  RegisterTask(ctx);
  DefineProgressSteps(ctx, GetReadingSteps(profile));
  EntryPrinter printer(profile);
  LineCounts counts = ReadAllLogSources(profile, printer);
  printer.Flush();
  ReportLineCounts(profile, counts);
  CheckMissingLogSources(ctx);
}

static const ActionFamily processLogsActions({{"process_logs", "pl", ProcessLogsAction}});

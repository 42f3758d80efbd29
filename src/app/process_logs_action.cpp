// The action that reads the logs of a profile and prints the entries instead of storing them.

#include "app/actions.h"
#include "foundation/ipc_files.h"
#include "logproc/entry_printer.h"
#include "tasks/task_progress.h"

static void ProcessLogsAction(RunContext& ctx) {
  RequireProfile(ctx);
  RegisterTask(ctx);
  DefineProgressSteps(ctx, {"reading_log_data"});
  EntryPrinter printer(ctx);
  ReadAllLogSources(ctx, printer);
  printer.Flush(ctx);
}

static const ActionFamily actions({{"process_logs", "pl", ProcessLogsAction}});

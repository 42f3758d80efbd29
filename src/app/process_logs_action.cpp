// The action that reads the logs of a profile and prints the entries instead of storing them.

#include "app/actions.h"
#include "fields/profile.h"
#include "foundation/errors.h"
#include "foundation/ipc_files.h"
#include "logproc/entry_printer.h"
#include "tasks/task_progress.h"

// Whoever counts the entries should know which lines are not among them.
static void ReportMissingLines(RunContext& ctx, const LineCounts& counts) {
  uint64_t missing = counts.rejectedByFormat + counts.rejectedByDate + counts.rejectedByFilter;
  if (missing == 0) return;
  ReportWarning(ctx, "$lang_messages.MSG_LINES_WITHOUT_ENTRY",
                {std::to_string(missing), std::to_string(counts.lines), std::to_string(counts.rejectedByFormat),
                 std::to_string(counts.rejectedByDate), std::to_string(counts.rejectedByFilter)});
}

static void ProcessLogsAction(RunContext& ctx) {
  Profile& profile = GetCurrentProfile(ctx);
  RegisterTask(ctx);
  DefineProgressSteps(ctx, GetReadingSteps(ctx));
  EntryPrinter printer(ctx, profile);
  LineCounts counts = ReadAllLogSources(ctx, profile, printer);
  printer.Flush(ctx);
  ReportMissingLines(ctx, counts);
}

static const ActionFamily actions({{"process_logs", "pl", ProcessLogsAction}});

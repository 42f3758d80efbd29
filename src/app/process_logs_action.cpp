// The action that reads the logs of a profile and prints the entries instead of storing them.

#include <cstdio>

#include "app/actions.h"
#include "config/node_access.h"
#include "foundation/ipc_files.h"
#include "logproc/entry_printer.h"
#include "script/interp/evaluate.h"
#include "tasks/task_progress.h"

// Whoever counts the entries should know which lines are not among them.
static void ReportMissingLines(RunContext& ctx, const LineCounts& counts) {
  uint64_t missing = counts.rejectedByFormat + counts.rejectedByDate + counts.rejectedByFilter;
  // Formats that collect an entry from several lines drop the lines themselves.
  bool collects = GetOptionInt(ctx, "log.format.collected_entry_lifespan", 0) != 0;
  if (missing == 0 || collects) return;
  SetMessageParameter(ctx, "param1", std::to_string(missing));
  SetMessageParameter(ctx, "param2", std::to_string(counts.lines));
  SetMessageParameter(ctx, "param3", std::to_string(counts.rejectedByFormat));
  SetMessageParameter(ctx, "param4", std::to_string(counts.rejectedByDate));
  SetMessageParameter(ctx, "param5", std::to_string(counts.rejectedByFilter));
  std::fprintf(stderr, "%s\n", EvaluateToTempString(ctx, "$lang_messages.MSG_LINES_WITHOUT_ENTRY"));
}

static void ProcessLogsAction(RunContext& ctx) {
  RequireProfile(ctx);
  RegisterTask(ctx);
  DefineProgressSteps(ctx, {"reading_log_data"});
  EntryPrinter printer(ctx);
  LineCounts counts = ReadAllLogSources(ctx, printer);
  printer.Flush(ctx);
  ReportMissingLines(ctx, counts);
}

static const ActionFamily actions({{"process_logs", "pl", ProcessLogsAction}});

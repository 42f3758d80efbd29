#include "app/failed_run.h"

#include <cstdio>

#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "foundation/ipc_files.h"
#include "foundation/sstring.h"
#include "tasks/error_report.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

// Mistakes in the script itself, and internal errors, which name their place in the program.
static bool IsMistakeOfScript(const Error& error) {
  const std::string& source = error.sourceFile;
  return source.starts_with("src/script/") || source.starts_with("src/config/node_") ||
         source == "src/config/config_node.cpp" || Contains(error.message, source);
}

// Where in which script the error arose, and how it got there. That helps whoever wrote the script. A user who gave it
// a wrong name needs only the message.
static void PrintScriptPosition(RunContext& ctx, const Error& error) {
  if (error.scriptPosition.empty()) return;
  if (IsMistakeOfScript(error)) {
    fprintf(stderr, "%s\n", error.scriptPosition.c_str());
  } else {
    DebugLine(ctx, 'f', error.scriptPosition);
  }
}

static void PrintError(std::string_view message) {
  while (message.ends_with('\n')) message.remove_suffix(1);
  fprintf(stderr, "#### %.*s\n", static_cast<int>(message.size()), message.data());
}

void ReportFailedRun(RunContext& ctx, const Error& error) {
  try {
    if (ctx.taskId == 0) RegisterTask(ctx);
  } catch (const Error&) {
    // The user sees the reason all the same.
  }
  ReportError(ctx, error);
  ctx.State<TaskState>().progress.reset();
  PrintError(error.message);
  PrintScriptPosition(ctx, error);
}

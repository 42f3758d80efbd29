#include "app/failed_run.h"

#include <cstdio>

#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "foundation/ipc_files.h"
#include "foundation/sstring.h"
#include "foundation/task_files.h"
#include "tasks/error_report.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

// " (actions.greet.expression:3)" for an error in a script: its place, for whoever wrote it. How the script got there
// is shown with the option -v f.
static std::string FindScriptPlace(const Error& error) {
  const std::string_view position = error.scriptPosition;
  const size_t end = position.find('\n', 1);
  const size_t start = position.rfind(" at ", end);
  if (start == position.npos) return "";
  const std::string place(position.substr(start + 4, end - start - 4));
  return Contains(error.message, place) ? "" : " (" + place + ")";
}

static void PrintError(const Error& error) {
  std::string_view message = error.message;
  while (message.ends_with('\n')) message.remove_suffix(1);
  fprintf(stderr, "#### %.*s%s\n", static_cast<int>(message.size()), message.data(), FindScriptPlace(error).c_str());
}

void ReportFailedRun(RunContext& ctx, const Error& error) {
  try {
    if (ctx.taskId == 0) RegisterTask(ctx);
  } catch (const Error&) {
    // The user sees the reason all the same.
  }
  ReportError(ctx, error);
  ctx.State<TaskState>().progress.reset();
  PrintError(error);
  if (!error.scriptPosition.empty()) DebugLine(ctx, 'f', error.scriptPosition);
}

#include "app/failed_run.h"

#include <cstdio>

#include "foundation/debug_output.h"
#include "foundation/errors.h"
#include "foundation/ipc_files.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

// Mistakes in the script itself, and internal errors, which name their place in the program.
static bool IsMistakeOfScript(const RunContext& ctx) {
  const sstring& source = ctx.errorSourceFile;
  return source.starts_with("src/script/") || source.starts_with("src/config/node_") ||
         source == "src/config/config_node.cpp" || Contains(ctx.errorMessage, source);
}

// Where in which script the error arose, and how it got there. That helps whoever wrote the script. A user who gave it
// a wrong name needs only the message.
static void PrintScriptPosition(RunContext& ctx) {
  const int64_t start = ctx.errorTraceback.find("    Error occurred in Tivlex");
  if (start < 0) return;
  const sstring position = ctx.errorTraceback.substr(start);
  if (IsMistakeOfScript(ctx)) {
    fprintf(stderr, "%s\n", position.c_str());
  } else {
    DebugLine(ctx, 'f', position);
  }
}

static void KeepReason(RunContext& ctx, const sstring& message) {
  if (ctx.taskId != 0) return;  // kept when the error was raised
  try {
    ResetErrorStream(ctx);
    RegisterTask(ctx);
    WriteIpcFile(ctx, GetTaskFilePrefix(ctx.taskId) + "ErrorMessage", message);
  } catch (const sstring&) {
    // The user knows the reason already.
  }
}

void PrintError(std::string_view message) {
  while (message.ends_with('\n')) message.remove_suffix(1);
  fprintf(stderr, "#### %.*s\n", static_cast<int>(message.size()), message.data());
}

void ReportFailedRun(RunContext& ctx, const sstring& message) {
  ctx.State<TaskState>().progress.reset();
  PrintError(message);
  PrintScriptPosition(ctx);
  KeepReason(ctx, message);
}

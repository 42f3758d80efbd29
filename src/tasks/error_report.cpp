#include "tasks/error_report.h"

#include "base/errors.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

void Attempt(const std::function<void()>& step) {
  try {
    step();
  } catch (const Error&) {
  }
}

void ReportError(RunContext& ctx, const Error& error) {
  const ProcessState& state = ctx.processState;
  const std::string message = GetErrorText(ctx, error);
  const std::string traceback = error.GetTraceback();
  Attempt([&] {
    if (!state.volatileNode) return;
    SetMessageParameter(ctx, "error_message", message);
    SetMessageParameter(ctx, "error_traceback", traceback);
  });
  Attempt([&] {
    WriteTaskLogLine("ERROR", GetActionName(ctx), GetProfileName(ctx), error.sourceFile, std::to_string(error.line),
                     message);
  });
  Attempt([&] {
    // The latest error of the installation, and that of the task
    WriteIpcFile("ErrorMessage", message);
    WriteIpcFile("ErrorTraceback", traceback);
    WriteTaskFile(ctx, TaskFile::ErrorMessage, message);
    WriteTaskFile(ctx, TaskFile::ErrorTraceback, traceback);
  });
  Attempt([&] {
    const long parent = OptionInt(state.volatileNode, "parent_pid", 0);
    if (parent) WriteStringToFile(message, GetTaskFilePath(parent, TaskFile::ChildErrorMessage));
  });
  if (TaskProgress* progress = FindTaskProgress(ctx)) progress->PostMessageAndWait(message, traceback);
}

#include "tasks/task_state.h"

#include <cstdlib>

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/files.h"
#include "foundation/hooks.h"
#include "foundation/ipc_files.h"
#include "tasks/database_writing.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"

TaskHooks taskHooks;

TaskState::TaskState(RunContext&) {}
TaskState::~TaskState() = default;

namespace {

// Everybody who may be waiting for the task learns why it failed. One way that is closed leaves the others open.
void ReportError(RunContext& ctx) {
  const auto attempt = [](auto step) {
    try {
      step();
    } catch (const sstring&) {
    }
  };
  const ProcessState& state = ctx.processState;
  const sstring& message = ctx.errorMessage;
  const sstring& traceback = ctx.errorTraceback;
  attempt([&] {
    if (!state.volatileNode) return;
    SetMessageParameter(ctx, "error_message", message);
    SetMessageParameter(ctx, "error_traceback", traceback);
  });
  attempt([&] {
    WriteTaskLogLine(ctx, "ERROR", GetActionName(ctx), GetProfileName(ctx), ctx.errorSourceFile,
                     std::to_string(ctx.errorLine), message);
  });
  attempt([&] {
    for (const sstring& prefix : {sstring(), ctx.taskId ? GetTaskFilePrefix(ctx.taskId) : sstring()}) {
      WriteIpcFile(ctx, prefix + "ErrorMessage", message);
      WriteIpcFile(ctx, prefix + "ErrorTraceback", traceback);
    }
  });
  attempt([&] {
    const long parent = OptionInt(ctx, state.volatileNode, "parent_pid", 0);
    if (parent) WriteStringToFile(ctx, message, GetTaskFilePathPrefix(parent) + "ChildErrorMessage");
  });
  if (TaskProgress* progress = FindTaskProgress(ctx)) progress->PostMessageAndWait(message, traceback);
}

void ForgetError(RunContext& ctx) {
  if (TaskProgress* progress = FindTaskProgress(ctx)) progress->ClearPendingFlag();
}

}  // namespace

sstring GetActionName(RunContext& ctx) {
  return std::string(OptionText(ctx, ctx.processState.commandLine, "action"));
}

bool PrintsTable(RunContext& ctx) {
  const sstring action = GetActionName(ctx);
  return action == "export_csv_table" || action == "process_logs" || action == "execute_sql_query";
}

long GetSubprocessNumber(RunContext& ctx) {
  return OptionInt(ctx, ctx.processState.internal, "subprocess", 0);
}

// As soon as the program is loaded: every error is to be logged.
static const bool hooksRegistered = [] {
  hooks.errorRegistered = ReportError;
  hooks.errorHandled = ForgetError;
  return true;
}();

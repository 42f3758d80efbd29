/*
 * Tells why a run failed: in the task's report, at the terminal and, for a failed operation, by
 * mail. ReportFailedRun does so in this order, and MailFailure catches an Error of the mail
 * itself, logs it and prints it.
 */
#include "app/failed_run.h"

#include <cstdio>

#include "base/debug_output.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/task_files.h"
#include "config/web_text.h"
#include "reports/mail/action_mail.h"
#include "tasks/error_report.h"
#include "tasks/task_log.h"
#include "tasks/task_progress.h"
#include "tasks/task_state.h"

static void PrintError(RunContext& ctx, const Error& error) {
  std::string message = GetErrorText(ctx, error);
  bool isOfPage = false;
  Attempt([&] {  // the mistake may be one in command_line.cfg
    isOfPage = !OptionText(ctx.processState.commandLine, "display_page").empty();
  });
  // The message for a page can hold HTML, which would be unreadable on stderr.
  if (isOfPage) message = HtmlToPlainText(message);
  const std::string place = FindOwnScript(ctx, error, message);
  while (message.ends_with('\n')) message.pop_back();
  fprintf(stderr, "#### %s%s\n", message.c_str(), place.c_str());
}

void MailFailure(RunContext& ctx, const std::function<void()>& send) {
  try {
    // An EndOfRun is passed over in silence; exceptions of other kinds than these two go on to the
    // caller.
    send();
  } catch (const EndOfRun&) {
  } catch (const Error& error) {
    WriteTaskLogLine("ERROR", GetActionName(ctx), GetProfileName(ctx), {}, {}, GetErrorText(ctx, error));
    PrintError(ctx, error);
  }
}

void ReportFailedRun(RunContext& ctx, const Error& error) {
  try {
    // The run can fail before it has a task; the report below gets one here if possible.
    if (ctx.taskId == 0) RegisterTask(ctx);
  } catch (const Error&) {
    // The user sees the reason all the same.
  }
  ReportError(ctx, error);
  ctx.State<TaskState>().progress.reset();
  PrintError(ctx, error);
  if (!error.scriptPosition.empty()) DebugLine(Debug::Scripts, error.scriptPosition);
  // After the error itself was told: a mail can take long. Who waits for this run mails it himself.
  const bool isWaitedFor = OptionInt(ctx.processState.volatileNode, "parent_pid", 0) != 0;
  if (ctx.State<TaskState>().operationFailed && !isWaitedFor) {
    MailFailure(ctx, [&] { SendActionCompletedEmail(ctx); });
  }
}

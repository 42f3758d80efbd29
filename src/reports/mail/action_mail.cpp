#include "reports/mail/action_mail.h"

#include <utility>

#include "base/errors.h"
#include "config/labels.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "reports/mail/mail_sending.h"
#include "tasks/database_writing.h"
#include "tasks/task_state.h"

void SendActionCompletedEmail(RunContext& ctx) {
  MailContent mail;
  mail.recipients = GetOption(ctx, "network.actions_email_address", "");
  if (mail.recipients.empty()) return;
  ReleaseDatabaseWriteLock(ctx);
  const TaskState& state = ctx.State<TaskState>();
  const std::string action = GetMessageText(ctx, ("$lang_stats.progress.major_task." + GetActionName(ctx)).c_str());
  const std::string profile = GetNodeLabel(ctx, ctx.processState.profile);
  const auto getText = [&](const char* message) {
    return GetMessageText(ctx, message, {action, profile, state.lastOperationResult});
  };
  mail.subject =
      getText(state.operationFailed ? "$lang_admin.action_emails.failed_subject" : "$lang_admin.action_emails.subject");
  mail.text =
      getText(state.operationFailed ? "$lang_admin.action_emails.failed_content" : "$lang_admin.action_emails.content");
  SendMail(ctx, std::move(mail), pausesOfTasks);
}

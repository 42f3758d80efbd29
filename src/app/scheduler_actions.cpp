#include <algorithm>
#include <iterator>

#include "app/actions.h"
#include "app/failed_run.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "reports/mail/action_mail.h"
#include "reports/mail/mail_sending.h"
#include "reports/mail/waiting_mails.h"
#include "tasks/database_outcome.h"
#include "tasks/jobs.h"
#include "tasks/scheduler.h"
#include "tasks/task_state.h"

// Runs a job: an entry of the schedule. Its steps tell nobody but this process why they fail, and it tells all others.
static void RunSchedulerTaskAction(RunContext& ctx) {
  ConfigNode* job = GetRequestedJob(ctx);
  std::vector<FailedStep> failed;
  try {
    RunWithOutcome(ctx, GetJobOutcomePlace(job->GetName()), [&] {
      WaitingMails mails(ctx, pausesOfTasks);
      failed = RunScheduledTask(ctx, job, nullptr);
      std::ranges::move(mails.Finish(), std::back_inserter(failed));
      std::string reasons;
      for (const FailedStep& step : failed) reasons += (reasons.empty() ? "" : " ") + step.reason;
      if (!reasons.empty()) throw PlainError(reasons);
      const std::string& late = mails.GetLateRecipients();
      if (!late.empty())
        ctx.State<TaskState>().lastOperationResult = GetMessageText(ctx, "$lang_messages.MSG_LATE_MAILS", {late});
    });
  } catch (const Error&) {
    ctx.State<TaskState>().operationFailed = false;  // the mail for operations on a database would not do
    MailFailure(ctx, [&] { SendJobFailedEmails(ctx, job, failed); });
    throw;
  }
}

static const ActionFamily schedulerActions({
    {"run_scheduler_task", "rst", RunSchedulerTaskAction},
});

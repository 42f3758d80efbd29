#include "app/actions.h"
#include "app/failed_run.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "reports/mail/action_mail.h"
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
      failed = RunScheduledTask(ctx, job, nullptr);
      std::string reasons;
      for (const FailedStep& step : failed) reasons += (reasons.empty() ? "" : " ") + step.reason;
      if (!reasons.empty()) throw PlainError(reasons);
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

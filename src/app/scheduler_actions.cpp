#include <algorithm>
#include <csignal>
#include <iterator>

#include "app/actions.h"
#include "app/failed_run.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "config/config_node.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "reports/mail/action_mail.h"
#include "reports/mail/mail_sending.h"
#include "reports/mail/waiting_mails.h"
#include "tasks/database_outcome.h"
#include "tasks/error_report.h"
#include "tasks/jobs.h"
#include "tasks/safe_points.h"
#include "tasks/scheduler.h"
#include "tasks/task_state.h"

// There may be one for each of many customers.
static std::string JoinReasons(RunContext& ctx, const std::vector<FailedStep>& failed) {
  constexpr size_t most = 10;
  std::string reasons;
  for (size_t i = 0; i < std::min(most, failed.size()); i++) reasons += (i == 0 ? "" : " ") + failed[i].reason;
  if (failed.size() <= most) return reasons;
  const std::string others = std::to_string(failed.size() - most);
  return reasons + " " + GetMessageText(ctx, "$lang_messages.MSG_MORE_REASONS", {others});
}

// Returns what has failed, also when it raises.
static void RunSteps(RunContext& ctx, ConfigNode* job, std::vector<FailedStep>& failed) {
  const std::string place = GetJobOutcomePlace(job->GetName());
  FileLock lock(FileLock::LockLater, place + "lock");
  bool isFree = true;
  Attempt([&] {  // on a full disk there may be no lock
    CreateParentDirectories(place);
    isFree = lock.TryAcquire();
  });
  if (!isFree) throw Error("$lang_messages.ERROR_JOB_STILL_RUNS", {job->GetName()});

  const NoForcedEnd untilOutcomeIsNoted(NoForcedEnd::Endless);
  // Ctrl-C does not reach the commands of a job. So it does what Cancel does.
  std::signal(SIGINT, [](int) { taskRequests.cancel = true; });
  RunWithOutcome(ctx, place, [&] {
    WaitingMails mails(ctx, pausesOfTasks);
    failed = RunScheduledTask(ctx, job, nullptr);
    std::ranges::move(mails.Finish(), std::back_inserter(failed));
    StopIfCancelled();
    if (!failed.empty()) throw PlainError(JoinReasons(ctx, failed));
    if (const size_t late = mails.CountLateMails()) {
      ctx.State<TaskState>().lastOperationResult =
          GetMessageText(ctx, "$lang_messages.MSG_LATE_MAILS", {std::to_string(late)});
    }
  });
}

// Runs a job: an entry of the schedule. Its steps tell nobody but this process why they fail, and it tells all others.
static void RunSchedulerTaskAction(RunContext& ctx) {
  ConfigNode* job = GetRequestedJob(ctx);
  Attempt([] { AcquireMasterProcessLock(); });  // without it nobody can cancel the job
  std::vector<FailedStep> failed;
  try {
    RunSteps(ctx, job, failed);
  } catch (const Error&) {
    ctx.State<TaskState>().operationFailed = false;  // the mail for operations on a database would not do
    MailFailure(ctx, [&] { SendJobFailedEmails(ctx, job, failed); });
    throw;
  }
}

static const ActionFamily schedulerActions({
    {"run_scheduler_task", "rst", RunSchedulerTaskAction},
});

#include <algorithm>
#include <csignal>
#include <iterator>

#include "app/actions.h"
#include "app/failed_run.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/file_trees.h"
#include "base/files.h"
#include "base/system_facts.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/config_node.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "reports/mail/action_mail.h"
#include "reports/mail/mail_sending.h"
#include "reports/mail/waiting_mails.h"
#include "tasks/database_outcome.h"
#include "tasks/error_report.h"
#include "tasks/jobs.h"
#include "tasks/safe_points.h"
#include "tasks/scheduler.h"
#include "tasks/task_state.h"

namespace {

// One run of a job: an entry of the schedule.
class JobRun {
 public:
  JobRun(RunContext& ctx, ConfigNode* job)
      : ctx(ctx),
        job(job),
        place(GetJobOutcomePlace(job->GetName())),
        steps(job->GetSubnodeByPath("actions", IfMissing::Raise)->Subnodes()),
        lock(FileLock::LockLater, GetJobLockPath(job->GetName())),
        lockOfProcess(FileLock::LockLater, GetJobRunLockPath(job->GetName(), GetProcessId())) {}
  ~JobRun() {
    Attempt([&] { lockOfProcess.Remove(); });
  }

  // Each finds what has failed in `failed`, also when it raises.
  void Run();
  void Resume();

  std::vector<FailedStep> failed;

 private:
  void Lock();
  void RunNoted(const std::function<void()>& run);
  void RunStep(ConfigNode* step);
  void Add(std::vector<FailedStep> more) { std::ranges::move(more, std::back_inserter(failed)); }
  // For the process that goes on after an interruption: the step that runs, "" when all have ended, and what has failed
  // until then. There is no such file before the first step.
  std::string GetStepFile() const { return place + "step"; }
  void NoteStep(std::string_view name);
  std::string ReadStep();

  RunContext& ctx;
  ConfigNode* const job;
  const std::string place;
  const std::vector<ConfigNode*> steps;
  FileLock lock, lockOfProcess;
};

void JobRun::Lock() {
  bool isFree = true;
  Attempt([&] {  // on a full disk there may be no lock
    CreateParentDirectories(place);
    isFree = lock.TryAcquire();
    if (isFree) lockOfProcess.Acquire();
  });
  if (!isFree) throw Error("$lang_messages.ERROR_JOB_STILL_RUNS", {job->GetName()});
}

void JobRun::NoteStep(std::string_view name) {
  const OwnedNode note(NewNode(ctx, nullptr, "progress"));
  SetNodeString(note.get(), "step", name);
  for (size_t i = 0; i < failed.size(); i++) {
    const std::string path = "failed." + std::to_string(i);
    SetNodeString(note.get(), path + ".profile", failed[i].profile);
    SetNodeString(note.get(), path + ".reason", failed[i].reason);
  }
  Attempt([&] { WriteStringToFile(ToConfigText(note.get()), GetStepFile()); });
}

// Adds what had failed to `failed`.
std::string JobRun::ReadStep() {
  const std::optional<std::string> text = ReadFileIfExists(GetStepFile());
  if (!text) return steps.empty() ? "" : steps[0]->GetName();
  const OwnedNode note(NewNode(ctx, nullptr, "progress"));
  ReadConfigFromString(note.get(), *text, GetStepFile());
  if (ConfigNode* before = note->FindSubnode("failed")) {
    for (ConfigNode* step : before->Subnodes())
      failed.push_back({std::string(OptionText(step, "profile")), std::string(OptionText(step, "reason"))});
  }
  return std::string(OptionText(note.get(), "step"));
}

void JobRun::RunNoted(const std::function<void()>& run) {
  const NoForcedEnd untilOutcomeIsNoted(NoForcedEnd::Endless);
  // Ctrl-C does not reach the commands of a job. So it does what Cancel does.
  std::signal(SIGINT, [](int) { taskRequests.cancel = true; });
  Attempt([&] { DeleteFileRetry(GetStepFile()); });
  RunWithOutcome(ctx, place, [&] {
    WaitingMails mails(ctx, pausesOfTasks);
    run();
    NoteStep("");
    lock.Release();  // its next run does not wait for mails
    Add(mails.Finish());
    StopIfCancelled();
    if (!failed.empty()) throw PlainError(JoinReasons(ctx, failed));
    if (const size_t late = mails.CountLateMails()) {
      ctx.State<TaskState>().lastOperationResult =
          GetMessageText(ctx, "$lang_messages.MSG_LATE_MAILS", {std::to_string(late)});
    }
  });
}

void JobRun::RunStep(ConfigNode* step) {
  NoteStep(step->GetName());
  const time_t begin = time(nullptr);
  Add(RunScheduledAction(ctx, step, step == steps.back(), nullptr));
  const SeveralRuns runs = {GetProfilesOfAction(ctx, step), step->GetFullName(), begin};
  Add(SendResultEmails(ctx, runs, "done"));  // failures have a mail of their own
}

void JobRun::Run() {
  Lock();
  RunNoted([&] {
    for (ConfigNode* step : steps) RunStep(step);
  });
}

// After a run that was interrupted: updates run again, which adds to a database what it lacks. Whether anything else
// may be done twice nobody knows, so people are told that it has failed. A second interruption may be the fault of the
// update, which needs too much memory: then that has failed, too.
void JobRun::Resume() {
  Lock();
  const OwnedNode last(NewNode(ctx, nullptr, "outcome"));
  if (!ReadOutcome(place, last.get()) || OptionText(last.get(), "state") != "interrupted") return;
  const bool isSecondTime = OptionText(last.get(), "originator") == resumedJob;
  const auto begin = static_cast<time_t>(last->FindSubnode("begun")->GetUint64Value());
  const std::string lastStep = ReadStep();
  for (const WaitingMail& mail : ListWaitingMails(ctx, OptionInt(last.get(), "task_id", 0))) {
    const std::string reason = GetMessageText(ctx, "$lang_messages.MSG_LOST_MAILS", {mail.recipients});
    failed.push_back({mail.profile, (mail.profile.empty() ? "" : mail.profile + ": ") + reason});
  }
  RunNoted([&] {
    auto step = std::ranges::find_if(steps, [&](ConfigNode* node) { return lastStep == node->GetName(); });
    for (; step != steps.end(); ++step) {
      const bool isUpdate = OptionText(*step, "type") == "update_database";
      if (isUpdate && !isSecondTime) {
        RunStep(*step);
      } else {
        Add(DescribeInterruptedAction(ctx, *step, begin));
      }
    }
  });
}

// The steps of a job tell nobody but this process why they fail, and it tells all others.
void RunSchedulerTaskAction(RunContext& ctx) {
  ConfigNode* job = GetRequestedJob(ctx);
  Attempt([] { AcquireMasterProcessLock(); });  // without it nobody can cancel the job
  JobRun run(ctx, job);
  try {
    OptionText(ctx.processState.volatileNode, "task_originator") == resumedJob ? run.Resume() : run.Run();
  } catch (const Error&) {
    ctx.State<TaskState>().operationFailed = false;  // the mail for operations on a database would not do
    MailFailure(ctx, [&] { SendJobFailedEmails(ctx, job, run.failed); });
    throw;
  }
}

const ActionFamily schedulerActions({
    {"run_scheduler_task", "rst", RunSchedulerTaskAction},
});

}  // namespace

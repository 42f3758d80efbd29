// How a job went, for pages. That tells of its mails, too, which may still wait when all its steps have ended.

#include "base/file_lock.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/task_files.h"
#include "reports/mail/waiting_mails.h"
#include "script/interp/builtin.h"
#include "tasks/database_outcome.h"
#include "tasks/jobs.h"

// False when the job has not run yet.
static Value GetJobOutcome(Call& call) {
  const std::string place = GetJobOutcomePlace(call.Text(0));
  ConfigNode* outcome = call.NodeToFill(1);
  outcome->DeleteAllSubnodes();
  if (!ReadOutcome(place, outcome)) return false;
  if (OptionText(outcome, "state") != "interrupted") return true;
  const long job = OptionInt(outcome, "task_id", 0);
  if (FileLock::SeemsLocked(place + "lock")) {  // it is no task of its own, only its steps are
    SetNodeString(outcome, "state", FileExists(GetTaskFilePath(job, TaskFile::Cancel)) ? "cancelling" : "running");
  } else if (const std::string recipients = ListWaitingRecipients(call.ctx, job); !recipients.empty()) {
    SetNodeString(outcome, "text", GetMessageText(call.ctx, "$lang_messages.MSG_LOST_MAILS", {recipients}));
  }
  return true;
}

static const BuiltinFamily jobOutcomeBuiltins{
    {"get_job_outcome", GetJobOutcome},
};

// How a job went, for pages. That tells of its mails, too, which may still wait when all its steps have ended.

#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "reports/mail/waiting_mails.h"
#include "script/interp/builtin.h"
#include "tasks/jobs.h"

// False when the job has not run yet.
static Value GetJobOutcome(Call& call) {
  const std::string job(call.Text(0));
  ConfigNode* outcome = call.NodeToFill(1);
  outcome->DeleteAllSubnodes();
  if (!ReadJobOutcome(job, outcome)) return false;
  if (OptionText(outcome, "state") != "interrupted") return true;
  std::string recipients;
  for (const WaitingMail& mail : ListWaitingMails(call.ctx, OptionInt(outcome, "task_id", 0))) {
    recipients += (recipients.empty() ? "" : ", ") + mail.recipients;
  }
  if (!recipients.empty()) {
    SetNodeString(outcome, "text", GetMessageText(call.ctx, "$lang_messages.MSG_LOST_MAILS", {recipients}));
  }
  return true;
}

static const BuiltinFamily jobOutcomeBuiltins{
    {"get_job_outcome", GetJobOutcome},
};

#include "reports/mail/action_mail.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/labels.h"
#include "config/language.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "reports/mail/mail_sending.h"
#include "tasks/background_task.h"
#include "tasks/database_writing.h"
#include "tasks/jobs.h"
#include "tasks/task_state.h"

void SendActionCompletedEmail(RunContext& ctx) {
  MailContent mail;
  mail.recipients = GetOption(ctx, "network.actions_email_address", "");
  if (mail.recipients.empty()) return;
  if (OptionText(ctx.processState.volatileNode, "task_originator") == readerOfDatabase) return;
  ReleaseDatabaseWriteLock(ctx);
  const TaskState& state = ctx.State<TaskState>();
  const std::string action = GetMessageText(ctx, ("$lang_stats.progress.major_task." + GetActionName(ctx)).c_str());
  const std::string profile = GetNodeLabel(ctx.processState.profile);
  const auto getText = [&](const char* message) {
    return GetMessageText(ctx, message, {action, profile, state.lastOperationResult});
  };
  mail.subject =
      getText(state.operationFailed ? "$lang_admin.action_emails.failed_subject" : "$lang_admin.action_emails.subject");
  mail.text =
      getText(state.operationFailed ? "$lang_admin.action_emails.failed_content" : "$lang_admin.action_emails.content");
  SendMail(ctx, std::move(mail), pausesOfTasks);
}

namespace {

// The names of the profiles for which the job works; of all when it names none that exists.
std::vector<std::string> GetProfilesOfJob(RunContext& ctx, ConfigNode* job) {
  std::vector<std::string> profiles;
  for (ConfigNode* action : job->GetSubnodeByPath("actions", IfMissing::Raise)->Subnodes()) {
    std::ranges::copy(GetProfilesOfAction(ctx, action), std::back_inserter(profiles));
  }
  std::erase_if(profiles, [&](const std::string& name) { return !ctx.processState.profiles->FindSubnode(name); });
  if (!profiles.empty()) return profiles;
  for (ConfigNode* profile : ctx.processState.profiles->Subnodes()) profiles.emplace_back(profile->GetName());
  return profiles;
}

struct JobMail {
  ConfigNode* profile;  // one that names the address: it may name the mail server, too
  std::string text;
};

// By address
std::map<std::string, JobMail> ComposeJobMails(RunContext& ctx, ConfigNode* job,
                                               const std::vector<FailedStep>& failed) {
  std::map<std::string, std::set<std::string>> profilesOfAddress;
  std::map<std::string, JobMail> mails;
  std::set<std::string> known;  // profiles that say who is to be told
  for (const std::string& name : GetProfilesOfJob(ctx, job)) {
    try {
      ConfigNode* profile = ctx.processState.profiles->FindSubnode(name);
      ConfigNode* option = FindOption(ctx, profile, "network.actions_email_address");
      known.insert(name);
      const std::string address(option ? option->GetText() : "");
      if (address.empty()) continue;
      profilesOfAddress[address].insert(name);
      mails.try_emplace(address, JobMail{profile, ""});
    } catch (const Error&) {  // its file is damaged, which may be what failed
    }
  }
  for (auto& [address, mail] : mails) {
    for (const FailedStep& step : failed) {
      if (known.contains(step.profile) && !profilesOfAddress[address].contains(step.profile)) continue;
      mail.text += step.reason + "\n";
    }
  }
  std::erase_if(mails, [](const auto& mail) { return mail.second.text.empty(); });
  return mails;
}

}  // namespace

void SendJobFailedEmails(RunContext& ctx, ConfigNode* job, const std::vector<FailedStep>& failed) {
  const std::string label(OptionText(job, "label"));
  std::optional<Error> firstError;
  for (const auto& [address, jobMail] : ComposeJobMails(ctx, job, failed)) {
    const auto getText = [&, &jobMail = jobMail](const char* message) {
      return GetMessageText(ctx, message, {label.empty() ? std::string(job->GetName()) : label, jobMail.text});
    };
    SetCurrentProfile(ctx, jobMail.profile);
    MailContent mail;
    mail.recipients = address;
    mail.subject = getText("$lang_admin.action_emails.failed_job_subject");
    mail.text = getText("$lang_admin.action_emails.failed_job_content");
    try {
      SendMail(ctx, std::move(mail), firstError ? std::span<const std::chrono::seconds>() : pausesOfTasks);
    } catch (const Error& error) {
      if (!firstError) firstError = error;
    }
  }
  if (firstError) throw Error(*firstError);
}

/*
 * Mails the results of finished actions and failed jobs to the people whom the options name.
 * SendActionCompletedEmail reports a single action from the task state. SendResultEmails reads the
 * stored outcomes of several runs, and SendJobFailedEmails tells of the failed steps of a job. The
 * latter two use FindAddressees, which groups people by the profiles they hear of, and
 * MailForProfile, which makes one of these profiles current while the mail goes out.
 */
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
#include "config/profile.h"
#include "config/profile_pattern.h"
#include "reports/mail/mail_sending.h"
#include "reports/mail/waiting_mails.h"
#include "tasks/background_task.h"
#include "tasks/database_outcome.h"
#include "tasks/database_writing.h"
#include "tasks/jobs.h"
#include "tasks/task_state.h"

namespace {

// What people call the action, such as "Updating the database".
std::string GetLabelOfAction(RunContext& ctx, const std::string& action) {
  return GetMessageText(ctx, ("$lang_stats.progress.major_task." + action).c_str());
}

void SendResult(RunContext& ctx, const std::string& recipients, bool hasFailed, const std::string& action,
                const std::string& profile, const std::string& result) {
  const auto getText = [&](const char* message) {
    return GetMessageText(ctx, message, {GetLabelOfAction(ctx, action), profile, result});
  };
  MailContent mail;
  mail.recipients = recipients;
  mail.subject = getText(hasFailed ? "$lang_admin.action_emails.failed_subject" : "$lang_admin.action_emails.subject");
  mail.text = getText("$lang_admin.action_emails.content");
  SendMail(ctx, std::move(mail), pausesOfTasks);
}

}  // namespace

void SendActionCompletedEmail(RunContext& ctx) {
  const std::string recipients = GetOption(ctx, "network.actions_email_address", "");
  ConfigNode* scratch = ctx.processState.volatileNode;
  const bool isToldWithOthers = OptionBool(scratch, "is_one_of_several", false);  // by SendResultEmails
  if (recipients.empty() || isToldWithOthers || OptionText(scratch, "task_originator") == readerOfDatabase) return;
  ReleaseDatabaseWriteLock(ctx);
  const TaskState& state = ctx.State<TaskState>();
  SendResult(ctx, recipients, state.operationFailed, GetActionName(ctx), GetNodeLabel(ctx.processState.profile),
             state.lastOperationResult);
}

namespace {

// A profile that names the addressees names the mail server, too. Afterwards there is none: the list of profiles may be
// read anew.
class MailForProfile {
 public:
  MailForProfile(RunContext& ctx, const std::string& name) : ctx(ctx) {
    SetCurrentProfile(ctx, ctx.processState.profiles->FindSubnode(name));
  }
  ~MailForProfile() { SetCurrentProfile(ctx, nullptr); }
  // A copy would clear the current profile when it is destroyed, while the first object still
  // needs it.
  MailForProfile(const MailForProfile&) = delete;

 private:
  RunContext& ctx;
};

// Who wants to hear of the profile; "" for nobody. Nothing when there is no such profile, or its file is damaged.
std::optional<std::string> FindAddress(RunContext& ctx, const std::string& name) {
  try {
    ConfigNode* profile = ctx.processState.profiles->FindSubnode(name);
    if (!profile) return {};
    ConfigNode* option = FindOption(ctx, profile, "network.actions_email_address");
    return std::string(option ? option->GetText() : "");
  } catch (const Error&) {
    // One damaged file must not keep the people of other profiles from their mail.
    return {};
  }
}

// Who wants to hear of these profiles and no others: a list for the head of a mail. Each address is in one of the
// lists, beside whichever others profiles name it.
using Addressees = std::map<std::set<std::string>, std::string>;

// If profile A names x and y, and profile B names only y, the result has {A} for x and {A, B} for
// y. No set is empty, so callers may take its first profile.
Addressees FindAddressees(RunContext& ctx, const std::vector<sstring>& profiles) {
  struct Person {
    std::string address;  // with his name, as the first profile has it
    std::set<std::string> profiles;
  };
  std::map<std::string, Person> people;
  for (const std::string& name : profiles) {
    for (const std::string& address : SplitAddresses(FindAddress(ctx, name).value_or(""))) {
      // Without the name and in lower case, so that two spellings of one address count as one
      // person.
      const std::string key = ToLowerASCII(GetBareAddress(address));
      people.try_emplace(key, Person{address, {}}).first->second.profiles.insert(name);
    }
  }
  Addressees addressees;
  for (const auto& [key, person] : people) {
    std::string& recipients = addressees[person.profiles];
    recipients += (recipients.empty() ? "" : ", ") + person.address;
  }
  return addressees;
}

// How the action has ended for a profile. False when that is not the wanted outcome.
bool ReadResult(RunContext& ctx, const std::string& name, const SeveralRuns& runs, std::string_view wanted,
                ConfigNode* outcome) {
  const std::string database = GetProfile(ctx.processState.profiles->FindSubnode(name)).GetDatabaseDirectory();
  for (const std::string_view action : {"update_database", removalOfEntries}) {
    // Clears what the first try may have left in the node before the second action is read into
    // it.
    outcome->DeleteAllSubnodes();
    // The originator and the time keep out stored outcomes of other origin and of earlier runs.
    // "begun" is read only once the state fits.
    if (ReadOutcome(GetOutcomePlace(database, action), outcome) && OptionText(outcome, "state") == wanted &&
        OptionText(outcome, "originator") == runs.originator &&
        static_cast<time_t>(outcome->FindSubnode("begun")->GetUint64Value()) >= runs.begin) {
      return true;
    }
  }
  return false;
}

// Sends one mail for all matching outcomes. With one match the mail has that profile's label and
// result; with 3 the label is a message with the number 3, and the result lists each profile's
// label and result.
void SendResultsTo(RunContext& ctx, const std::string& recipients, const std::set<std::string>& profiles,
                   const SeveralRuns& runs, std::string_view wanted) {
  std::string action, text, label, result;
  size_t count = 0;
  for (const std::string& name : profiles) {
    const OwnedNode outcome(NewNode(ctx, nullptr, "outcome"));
    if (!ReadResult(ctx, name, runs, wanted, outcome.get())) continue;
    action = OptionText(outcome.get(), "action");
    label = GetNodeLabel(ctx.processState.profiles->FindSubnode(name));
    result = OptionText(outcome.get(), "text");
    text += (count++ == 0 ? "" : "\n") + label + ": " + result;
  }
  if (count == 0) return;
  if (count > 1) {
    label = GetMessageText(ctx, "$lang_admin.action_emails.several_profiles", {std::to_string(count)});
    result = text;
  }
  // All profiles of the set name these recipients, so the settings of the first one serve for the
  // mail.
  const MailForProfile current(ctx, *profiles.begin());
  SendResult(ctx, recipients, wanted == "failed", action, label, result);
}

}  // namespace

// An empty list says that no mail failed, not that one was sent: with fewer than two profiles, or
// without "waiting_mails" in the volatile node, there is nothing to do here.
std::vector<FailedStep> SendResultEmails(RunContext& ctx, const SeveralRuns& runs, std::string_view outcome) {
  std::vector<FailedStep> failed;
  const bool haveToldThemselves = OptionText(ctx.processState.volatileNode, "waiting_mails").empty();
  if (runs.profiles.size() < 2 || haveToldThemselves) return failed;
  for (const auto& [profiles, recipients] : FindAddressees(ctx, runs.profiles)) {
    // A failure is noted under the group's first profile, and the next groups still get their
    // mail.
    try {
      SendResultsTo(ctx, recipients, profiles, runs, outcome);
    } catch (const Error& error) {
      const std::string& profile = *profiles.begin();
      failed.push_back({profile, profile + ": " + GetErrorText(ctx, error)});
    }
  }
  return failed;
}

namespace {

// The profiles for which the job works, each once; all when it names none that can be read.
std::vector<sstring> GetProfilesOfJob(RunContext& ctx, ConfigNode* job) {
  std::set<sstring> profiles;
  for (ConfigNode* action : job->GetSubnodeByPath("actions", IfMissing::Raise)->Subnodes()) {
    for (const sstring& name : GetProfilesOfAction(ctx, action)) profiles.insert(name);
  }
  // Tests whether the profile can be read, not whether it names somebody. One without addressees
  // stays, and so counts when SendJobFailedEmails compares the sizes.
  std::erase_if(profiles, [&](const sstring& name) { return !FindAddress(ctx, name); });
  return profiles.empty() ? FindProfiles(ctx, "*") : std::vector<sstring>(profiles.begin(), profiles.end());
}

// What the addressees may know of it. What is for no profile that they hear of may name those of others.
std::string DescribeFailures(RunContext& ctx, const std::set<std::string>& profiles,
                             const std::vector<FailedStep>& failed, bool hearsOfAll) {
  std::string text;
  bool hasOthers = false;
  for (const FailedStep& step : failed) {
    if (hearsOfAll || profiles.contains(step.profile)) {
      text += step.reason + "\n";
    } else {
      // A failed step of another profile that can be read is left out altogether. Only a step
      // without such a profile is hinted at, by the general line below and without its reason. If
      // neither applies and no reason was added, the text stays empty and the caller sends no
      // mail.
      hasOthers |= !FindAddress(ctx, step.profile);
    }
  }
  return hasOthers ? text + GetMessageText(ctx, "$lang_admin.action_emails.other_failure") + "\n" : text;
}

}  // namespace

void SendJobFailedEmails(RunContext& ctx, ConfigNode* job, const std::vector<FailedStep>& failed) {
  const std::string label(OptionText(job, "label"));
  const std::string name = label.empty() ? std::string(job->GetName()) : label;
  WaitingMails mails(ctx, pausesOfTasks);
  std::vector<FailedStep> undelivered;
  const std::vector<sstring> profiles = GetProfilesOfJob(ctx, job);
  for (const auto& [theirs, recipients] : FindAddressees(ctx, profiles)) {
    // The set holds only names out of profiles, each once, so equal sizes mean the same profiles:
    // 3 of 3 hears of all, 2 of 3 does not.
    const bool hearsOfAll = theirs.size() == profiles.size();
    const std::string text = DescribeFailures(ctx, theirs, failed, hearsOfAll);
    if (text.empty()) continue;
    const MailForProfile current(ctx, *theirs.begin());
    MailContent mail;
    mail.recipients = recipients;
    mail.subject = GetMessageText(ctx, "$lang_admin.action_emails.failed_job_subject", {name});
    mail.text = GetMessageText(ctx, "$lang_admin.action_emails.failed_job_content", {name, text});
    try {
      SendMail(ctx, std::move(mail), pausesOfTasks);
    } catch (const Error& error) {
      undelivered.push_back({"", GetErrorText(ctx, error)});
    }
  }
  // Joins the failures that Finish returns with those that SendMail raised, so that one error
  // tells of them all after each group has had its turn.
  std::ranges::move(mails.Finish(), std::back_inserter(undelivered));
  if (!undelivered.empty()) throw PlainError(JoinReasons(ctx, undelivered));
}

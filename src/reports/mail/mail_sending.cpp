/*
 * Delivers mails for callers that differ in how long they can wait. SendSMTPMessage with pauses
 * first offers the mail to the job around it, and otherwise tries at once and again after each
 * pause. SendMailOfPage tries once and leaves the rest to a background task, which finds the mail
 * in a file and goes on in SendWaitingMail. Each uses a MailDelivery, which remembers who still
 * waits: Attempt tells whether it is over, and Finish raises what went wrong.
 */
#include "reports/mail/mail_sending.h"

#include <numeric>
#include <optional>

#include "base/errors.h"
#include "base/system_facts.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"
#include "net/host_names.h"
#include "reports/mail/waiting_mails.h"
#include "tasks/background_task.h"
#include "tasks/database_outcome.h"
#include "tasks/safe_points.h"
#include "tasks/task_state.h"

static std::string FindSender(RunContext& ctx, const MailServer& server) {
  // The first of these options that is not empty wins, so their order matters.
  for (const char* option : {"network.action_return_address", "network.actions_return_address",
                             "network.return_address", "email.return_address"}) {
    const std::string address = GetOption(ctx, option, "");
    if (!address.empty()) return address;
  }
  // Made-up domains look like forged mails.
  if (Contains(server.username, '@')) return server.username;
  const std::string host = GetFullHostName();
  return "korvane@" + (host.empty() ? GetLocalHostName() : host);
}

MailServer FindMailServer(RunContext& ctx) {
  std::string address(OptionText(ctx.processState.preferences, "email.smtp_server"));
  if (address.empty()) address = GetOption(ctx, "network.smtp_server_hostname", "");
  if (address.empty()) throw Error("$lang_messages.ERROR_NO_SMTP_SERVER_ACTION");
  return GetMailServer(ctx, address);
}

static void Wait(RunContext& ctx, std::chrono::seconds pause) {
  // Sleeping second by second lets the task notice a request or a cancellation soon, even within a
  // pause of 15 minutes.
  for (std::chrono::seconds left = pause; left.count() > 0; left--) {
    LookForTaskRequests(ctx.taskId);
    StopIfCancelled();
    SleepMilliseconds(1000);
  }
}

static bool HaveOthersWaitedInVain(const MailServer& server) {
  const std::optional<Absence> absence = FindAbsence(server);
  // The pauses add up to 21 minutes, so the absence must have lasted 1,260 seconds.
  constexpr auto longest = std::accumulate(std::begin(pausesOfTasks), std::end(pausesOfTasks), std::chrono::seconds(0));
  return absence && absence->seconds >= longest.count();
}

// Goes on with a delivery for which somebody must wait.
static void TryAgain(RunContext& ctx, MailDelivery& delivery, std::span<const std::chrono::seconds> pauses) {
  // Without pauses only Finish remains, which raises if somebody did not get the mail.
  for (const std::chrono::seconds pause : pauses) {
    ReportWarning(ctx, "$lang_messages.MSG_MAIL_WAITS", {std::to_string(pause.count()), delivery.DescribeDelay()});
    Wait(ctx, pause);
    if (delivery.Attempt(ctx)) break;
  }
  delivery.Finish();
}

void SendSMTPMessage(RunContext& ctx, const MailServer& server, std::string_view sender, std::string_view recipients,
                     std::string_view message, std::span<const std::chrono::seconds> pauses) {
  MailDelivery delivery(server, sender, recipients, message);
  // A caller without pauses wants the result now, so its mail is not left to the job.
  if (!pauses.empty() && SendForJob(ctx, delivery)) return;
  const bool isDone = delivery.Attempt(ctx) || HaveOthersWaitedInVain(server);
  if (isDone) pauses = {};
  TryAgain(ctx, delivery, pauses);
}

void SendMail(RunContext& ctx, MailContent mail, std::span<const std::chrono::seconds> pauses) {
  const MailServer server = FindMailServer(ctx);
  // The sender must be known before ComposeMail, which writes it into the header.
  mail.sender = FindSender(ctx, server);
  SendSMTPMessage(ctx, server, mail.sender, mail.recipients, ComposeMail(mail), pauses);
}

static constexpr const char* mailOption = "volatile.waiting_mail";  // the file in which the task finds its mail

std::string SendMailOfPage(RunContext& ctx, MailContent mail) {
  const MailServer server = FindMailServer(ctx);
  mail.sender = FindSender(ctx, server);
  MailDelivery delivery(server, mail.sender, mail.recipients, ComposeMail(mail));
  const bool isDone = delivery.Attempt(ctx);
  try {
    delivery.Finish();
    return "";
  } catch (const Error& error) {
    // No further attempt can help then, so the reader gets the error itself and no task starts.
    if (isDone) throw;
    const OwnedNode options(NewStringNode(ctx, ""));
    // The mail must be in its file before the task starts, as the task learns only the file's
    // name.
    const std::string file = SaveWaitingMail(ctx, delivery, GetWaitingMailsDirectory(GetProcessId()));
    SetNodeString(options.get(), mailOption, file);
    StartBackgroundTask(ctx, {.action = sendingOfWaitingMail,
                              .profile = GetProfileName(ctx),
                              .options = options.get(),
                              .originator = "report_page",
                              .independent = true,
                              .isSilent = true});
    return GetMessageText(ctx, "$lang_messages.MSG_MAIL_OF_PAGE_WAITS", {GetErrorText(ctx, error)});
  }
}

void SendWaitingMail(RunContext& ctx) {
  MailDelivery delivery = TakeWaitingMail(ctx, GetNodeString(ctx.processState.root, mailOption));
  // The page has made the first attempt, so the task begins with a pause. If Finish raises, the
  // result below is not set.
  TryAgain(ctx, delivery, pausesOfTasks);
  ctx.State<TaskState>().lastOperationResult =
      GetMessageText(ctx, "$lang_messages.MSG_LATE_MAIL", {delivery.GetDelivered()});
}

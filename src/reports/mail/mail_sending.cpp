#include "reports/mail/mail_sending.h"

#include <numeric>
#include <optional>

#include "base/errors.h"
#include "base/system_facts.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"
#include "net/host_names.h"
#include "reports/mail/waiting_mails.h"
#include "tasks/safe_points.h"

static std::string FindSender(RunContext& ctx, const MailServer& server) {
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
  for (std::chrono::seconds left = pause; left.count() > 0; left--) {
    LookForTaskRequests(ctx.taskId);
    StopIfCancelled();
    SleepMilliseconds(1000);
  }
}

static bool HaveOthersWaitedInVain(const MailServer& server) {
  const std::optional<Absence> absence = FindAbsence(server);
  constexpr auto longest = std::accumulate(std::begin(pausesOfTasks), std::end(pausesOfTasks), std::chrono::seconds(0));
  return absence && absence->seconds >= longest.count();
}

void SendSMTPMessage(RunContext& ctx, const MailServer& server, std::string_view sender, std::string_view recipients,
                     std::string_view message, std::span<const std::chrono::seconds> pauses) {
  MailDelivery delivery(server, sender, recipients, message);
  if (!pauses.empty() && SendForJob(ctx, delivery)) return;

  for (bool isDone = delivery.Attempt(ctx); !isDone && !pauses.empty(); pauses = pauses.subspan(1)) {
    if (delivery.IsServerAway() && HaveOthersWaitedInVain(server)) break;
    ReportWarning(ctx, "$lang_messages.MSG_MAIL_WAITS", {std::to_string(pauses[0].count()), delivery.DescribeDelay()});
    Wait(ctx, pauses[0]);
    isDone = delivery.Attempt(ctx);
  }
  delivery.Finish();
}

void SendMail(RunContext& ctx, MailContent mail, std::span<const std::chrono::seconds> pauses) {
  const MailServer server = FindMailServer(ctx);
  mail.sender = FindSender(ctx, server);
  SendSMTPMessage(ctx, server, mail.sender, mail.recipients, ComposeMail(mail), pauses);
}

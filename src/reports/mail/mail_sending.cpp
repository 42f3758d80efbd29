#include "reports/mail/mail_sending.h"

#include "base/errors.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"
#include "net/host_names.h"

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

void SendMail(RunContext& ctx, MailContent mail, std::span<const std::chrono::seconds> pauses) {
  const MailServer server = FindMailServer(ctx);
  mail.sender = FindSender(ctx, server);
  SendSMTPMessage(ctx, server, mail.sender, mail.recipients, ComposeMail(mail), pauses);
}

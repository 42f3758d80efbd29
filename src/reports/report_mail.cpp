#include "reports/report_mail.h"

#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/directories.h"
#include "foundation/errors.h"
#include "foundation/file_trees.h"
#include "foundation/files.h"
#include "logsource/host_names.h"
#include "reports/mail_message.h"

namespace {

std::string FindSender(RunContext& ctx, const MailServer& server) {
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

std::vector<MailPicture> TakePictures(RunContext& ctx, const std::string& directory) {
  std::vector<MailPicture> pictures;
  const std::string folder = "pictures/";
  for (const std::string& name : ListDirectory(directory + "/" + folder)) {
    pictures.push_back({folder + name, ReadWholeFile(ctx, directory + "/" + folder + name)});
  }
  DeleteDirectoryTree(ctx, directory);
  return pictures;
}

}  // namespace

MailServer FindMailServer(RunContext& ctx) {
  std::string address(OptionText(ctx, ctx.processState.preferences, "email.smtp_server"));
  if (address.empty()) address = GetOption(ctx, "network.smtp_server_hostname", "");
  if (address.empty()) RaiseMessage(ctx, "$lang_messages.ERROR_NO_SMTP_SERVER_ACTION");
  return GetMailServer(ctx, address);
}

void SendReportMail(RunContext& ctx, std::string_view recipients, std::span<const std::chrono::seconds> pauses) {
  ConfigNode* scratch = ctx.processState.volatileNode;
  MailContent mail;
  mail.pictures = TakePictures(ctx, GetNodeString(ctx, scratch, "report_directory"));
  mail.subject = GetNodeString(ctx, scratch, "mail.subject");
  mail.text = GetNodeString(ctx, scratch, "mail.text");
  mail.html = GetNodeString(ctx, scratch, "mail.html");
  mail.recipients = recipients;
  const MailServer server = FindMailServer(ctx);
  mail.sender = FindSender(ctx, server);
  SendSMTPMessage(ctx, server, mail.sender, mail.recipients, ComposeMail(mail), pauses);
}

#include <algorithm>
#include <ctime>
#include <sstream>

#include "base/digests.h"
#include "base/errors.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "config/config_node.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/rights.h"
#include "reports/mail/mail_message.h"
#include "reports/mail/mail_sending.h"
#include "reports/mail/report_mail.h"
#include "reports/mail/smtp_client.h"
#include "script/interp/builtin.h"

// What keeps the mail from its way is left in volatile.send_email_error_message, and the script goes on.
static Value SendEmail(Call& call) {
  RunContext& ctx = call.ctx;
  const std::string sender(call.Text(0)), recipient(call.Text(1)), message(call.Text(2)), server(call.Text(3));
  if (sender.empty()) throw PlainError("Invalid sender in send_email(): ''");
  if (recipient.empty()) throw PlainError("Invalid recipient in send_email(): ''");
  if (server.empty()) throw PlainError("Invalid server in send_email(): ''");
  // An older error stays: the action has failed then.
  ctx.processState.volatileNode->GetSubnodeByPath("send_email_error_message", IfMissing::Create);
  try {
    SendSMTPMessage(ctx, GetMailServer(ctx, server), sender, recipient, message);
  } catch (const Error& error) {
    SetNodeString(ctx.processState.volatileNode, "send_email_error_message", GetErrorText(ctx, error));
  }
  return "";
}

// A viewer signs in to read reports, not to send mails in the name of the installation to as many as he likes.
static void CountRecipientsOfViewer(RunContext& ctx, std::string_view recipients) {
  if (IsAllowed(ctx, Right::Administer)) return;
  constexpr int64_t hour = 3'600;
  const FileLock lock(GetLogAnalysisInfoDirectory() + "Locks/viewer_mails.lock");
  const std::string user(OptionText(ctx.processState.userNode, "username"));
  const std::string name = "ViewerMails_" + ComputeMD5HexOfString(user);
  int64_t begin = 0;
  size_t count = 0;
  std::istringstream(ReadFileIfExists(GetIpcFilePath(name)).value_or("")) >> begin >> count;
  const int64_t now = time(nullptr);
  if (now - begin >= hour) begin = now, count = 0;
  count += SplitAddresses(recipients).size();
  const int most = GetOptionInt(ctx, "email.recipients_of_viewers", 100);
  if (count > static_cast<size_t>(std::max(most, 0))) {
    throw Error("$lang_messages.ERROR_MAIL_LIMIT", {std::to_string(most)});
  }
  WriteIpcFile(name, std::to_string(begin) + " " + std::to_string(count));
}

// For pages: sends the mail in volatile.mail and returns what keeps it from its way, or "". The mail may come later.
static Value SendReportMailOfPage(Call& call) {
  const std::string recipients(call.Text(0));
  try {
    CountRecipientsOfViewer(call.ctx, recipients);
    return SendMailOfPage(call.ctx, TakeReportMail(call.ctx, recipients));
  } catch (const Error& error) {
    return GetErrorText(call.ctx, error);
  }
}

static const BuiltinFamily mailBuiltins{
    {"send_email", SendEmail},
    {"send_report_mail", SendReportMailOfPage},
};

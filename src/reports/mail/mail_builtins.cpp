#include "base/errors.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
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
  try {
    SendSMTPMessage(ctx, GetMailServer(ctx, server), sender, recipient, message);
  } catch (const Error& error) {
    SetNodeString(ctx, ctx.processState.volatileNode, "send_email_error_message", GetErrorText(ctx, error));
  }
  return "";
}

// For pages: sends the mail in volatile.mail and returns what keeps it from its way, or "".
static Value SendReportMailOfPage(Call& call) {
  const std::string recipients(call.Text(0));
  try {
    SendReportMail(call.ctx, recipients);
  } catch (const Error& error) {
    return GetErrorText(call.ctx, error);
  }
  return "";
}

static const BuiltinFamily family{
    {"send_email", SendEmail, Reach::Outside},
    {"send_report_mail", SendReportMailOfPage, Reach::Outside},
};

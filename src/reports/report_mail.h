#pragma once

#include <string_view>

#include "reports/smtp_client.h"

// The mail server of the preferences, or else of the current profile. Raises when neither names one.
MailServer FindMailServer(RunContext& ctx);

// Sends the mail that a script has left in volatile.mail ("subject", "text" and "html"). The directory
// volatile.report_directory holds its pictures; it is deleted. The pauses are those of SendSMTPMessage.
void SendReportMail(RunContext& ctx, std::string_view recipients, std::span<const std::chrono::seconds> pauses = {});

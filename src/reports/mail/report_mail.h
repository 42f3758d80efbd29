#pragma once

#include <string_view>

#include "reports/mail/mail_message.h"

class RunContext;

// The mail that a script has left in volatile.mail ("subject", "text" and "html"). The directory
// volatile.report_directory holds its pictures; it is deleted.
MailContent TakeReportMail(RunContext& ctx, std::string_view recipients);

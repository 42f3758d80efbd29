#pragma once

#include <chrono>
#include <span>
#include <string_view>

class RunContext;

// Sends the mail that a script has left in volatile.mail ("subject", "text" and "html"). The directory
// volatile.report_directory holds its pictures; it is deleted. The pauses are those of SendSMTPMessage.
void SendReportMail(RunContext& ctx, std::string_view recipients, std::span<const std::chrono::seconds> pauses = {});

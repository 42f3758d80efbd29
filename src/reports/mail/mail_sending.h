#pragma once

#include "reports/mail/mail_message.h"
#include "reports/mail/smtp_client.h"

// The mail server of the preferences, or else of the current profile. Raises when neither names one.
MailServer FindMailServer(RunContext& ctx);

// After these pauses a task tries again to deliver a mail: see SendSMTPMessage.
inline constexpr std::chrono::seconds pausesOfTasks[] = {std::chrono::minutes(1), std::chrono::minutes(5),
                                                         std::chrono::minutes(15)};

// Sends the mail by this server, from the sender that the profile and the preferences name.
void SendMail(RunContext& ctx, MailContent mail, std::span<const std::chrono::seconds> pauses);

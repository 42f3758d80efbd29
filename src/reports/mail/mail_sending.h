#pragma once

#include <chrono>
#include <span>
#include <string>
#include <string_view>

#include "reports/mail/mail_message.h"
#include "reports/mail/smtp_client.h"

// The mail server of the preferences, or else of the current profile. Raises when neither names one.
MailServer FindMailServer(RunContext& ctx);

// After these pauses a task tries again to deliver a mail.
inline constexpr std::chrono::seconds pausesOfTasks[] = {std::chrono::minutes(1), std::chrono::minutes(5),
                                                         std::chrono::minutes(15)};

// Sends a mail, completed by CompleteMail, to all addresses of a list. For those who must wait, and when there is no
// connection, another attempt follows after each of the pauses. The step of a job leaves these attempts to the job
// (waiting_mails.h). Elsewhere nobody waits for a server for which somebody has waited in vain before: a script may
// send a mail for each of many profiles. Raises at the end when somebody did not get the mail.
void SendSMTPMessage(RunContext& ctx, const MailServer& server, std::string_view sender, std::string_view recipients,
                     std::string_view message, std::span<const std::chrono::seconds> pauses = {});

// Sends the mail by the server and from the sender that the profile and the preferences name.
void SendMail(RunContext& ctx, MailContent mail, std::span<const std::chrono::seconds> pauses);

// The same for a page, whose reader does not wait: when somebody must wait for the mail, a task of its own tries again.
// Returns what it tells the reader then, and "" when all have got the mail.
std::string SendMailOfPage(RunContext& ctx, MailContent mail);
// That task: the action sendingOfWaitingMail.
void SendWaitingMail(RunContext& ctx);

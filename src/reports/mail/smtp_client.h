#pragma once

#include <chrono>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

class RunContext;

struct MailServer {
  std::string host;
  uint16_t port = 25;
  bool hasTLSFromStart = false;  // usual on port 465; elsewhere it begins when the server offers it
  std::string username;          // empty: without a login
  std::string password;
  std::string security;  // "": a login needs TLS with a valid certificate; "unchecked": with any; "none": no TLS
};

// The server of an address such as "mail.example.com:587", with the login and the security of the preferences.
MailServer GetMailServer(RunContext& ctx, std::string_view address);

// Sends a mail, completed by CompleteMail, to all addresses of a list. Those that the server refuses do not keep it
// from the others. Many servers let a stranger try again before they take his mail: for those who must wait, and when
// there is no connection, another attempt follows after each of the pauses. But nobody waits for a server for which
// somebody has waited in vain before: a job may have a mail for each of many profiles. Raises at the end when somebody
// did not get the mail, with the server's words.
void SendSMTPMessage(RunContext& ctx, const MailServer& server, std::string_view sender, std::string_view recipients,
                     std::string_view message, std::span<const std::chrono::seconds> pauses = {});

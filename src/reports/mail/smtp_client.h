#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class ConfigNode;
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

// "mail.example.com:587"
std::string GetPlace(const MailServer& server);

// A server that does not answer keeps everybody waiting. So whoever has asked it in vain tells all processes.
struct Absence {
  int64_t seconds;          // since somebody has asked it in vain for the first time
  int64_t secondsSinceTry;  // since somebody has asked it in vain for the last time
};
// Nothing when the server has answered since, or when that is too long ago to tell anything.
std::optional<Absence> FindAbsence(const MailServer& server);

// A mail on its way to several people. Those whom the server refuses do not keep it from the others.
class MailDelivery {
 public:
  // The message is completed by CompleteMail. Raises when somebody has no mail address.
  MailDelivery(MailServer server, std::string_view sender, std::string_view recipients, std::string_view message);

  // False when somebody must still wait for it: many servers let a stranger try again before they take his mail.
  bool Attempt(RunContext& ctx);
  // In place of an attempt, when the server is known to be away.
  void PutOff(std::string_view reason);
  // Why somebody must wait.
  const std::string& DescribeDelay() const { return problem.empty() ? postponed : problem; }

  // Puts all that another process needs to go on below the node; the login it finds itself.
  void Save(ConfigNode* node) const;
  static MailDelivery Load(RunContext& ctx, ConfigNode* node);

  // Raises when somebody did not get the mail, with the server's words.
  void Finish() const;

  const MailServer& GetServer() const { return server; }
  const std::string& GetDelivered() const { return delivered; }  // who has got the mail

 private:
  void OfferToAllWhoWait(unsigned patience);

  const MailServer server;
  const std::string sender;
  const std::string message;
  std::vector<std::string> waiting;
  std::string delivered, refused, postponed;  // for people, the last two with the server's words
  std::string problem;                        // that kept the last attempt from all who wait
};

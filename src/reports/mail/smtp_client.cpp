/*
 * Speaks SMTP with a mail server and keeps account of who has got a mail. An SmtpConnection
 * greets, turns on TLS and signs in while it is constructed, so a finished one is ready for a
 * mail. MailDelivery opens one for each attempt, sorts the recipients by the server's answers and
 * keeps in `waiting` those who may be tried again. The type of an exception decides what follows:
 * TryLater and ServerAway permit another attempt, another Error ends the delivery. A file for each
 * absent server tells later deliveries since when it has been away.
 */
#include "reports/mail/smtp_client.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <utility>
#include <vector>

#include "base/base64.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/split_string.h"
#include "base/system_facts.h"
#include "base/terminal_text.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/run_context.h"
#include "net/host_names.h"
#include "net/server_address.h"
#include "net/server_responses.h"
#include "net/sockets.h"
#include "reports/mail/mail_message.h"
#include "tasks/safe_points.h"

namespace {

constexpr unsigned secondsForDelivery = 600;  // the server may examine the whole mail before it answers
constexpr unsigned secondsForGreeting = 60;
constexpr unsigned secondsForAbsentServer = 5;  // enough to notice that it is back

// How a client names itself: servers refuse names without a domain.
std::string DescribeClient(const PISocket& socket) {
  const std::string name = GetFullHostName();
  if (!name.empty()) return name;
  // Without a full host name, the address in brackets takes the place of the domain, as the
  // protocol permits.
  const SocketAddress own = GetLocalEnd(socket.Descriptor());
  return (own.isIPv6 ? "[IPv6:" : "[") + own.host + "]";
}

// Both ends have the same address when the server runs here under its public name. SignIn then
// does without TLS.
bool IsSameMachine(const PISocket& socket) {
  const std::string server = GetRemoteEnd(socket.Descriptor()).host;
  return server == "::1" || server.starts_with("127.") || server == GetLocalEnd(socket.Descriptor()).host;
}

// Raises unless the address can stand in a command.
std::string CheckAddress(std::string_view address) {
  const std::string bare(GetBareAddress(address));
  // A line end would begin another command, and a blank or a bracket would spoil "RCPT TO:<...>".
  if (bare.empty() || HasControlCharacter(bare) || bare.find_first_of(" <>") != bare.npos) {
    throw Error("$lang_messages.ERROR_MAIL_ADDRESS", {address});
  }
  return bare;
}

// What is thrown when another attempt may succeed.
struct TryLater : Error {
  using Error::Error;
};
// The same when the server does not answer at all.
struct ServerAway : TryLater {
  using TryLater::TryLater;
};

class SmtpConnection {
 public:
  // Waits so long for its first word.
  SmtpConnection(const MailServer& server, unsigned seconds) : server(server) {
    std::string reason;
    socket = std::make_unique<PISocket>(ConnectDescriptor(server.host, server.port, false, reason, {seconds}));
    if (!socket->IsOpen()) {
      throw ServerAway("$lang_messages.ERROR_SMTP_SERVER_REFUSED_CONNECTION", {GetPlace(server)});
    }
    socket->ExpectPace();
    clientName = DescribeClient(*socket);
    // The caller's patience holds for the TLS handshake and the first answer; after that the usual
    // timeout of the socket returns.
    const unsigned usual = std::exchange(socket->timeoutSeconds, seconds);
    // On such a port even the first answer comes encrypted, so TLS must start before it is read.
    if (server.hasTLSFromStart) StartTLS();
    Expect("220", ReadAnswer());
    socket->timeoutSeconds = usual;
    Greet();
    if (!hasTLS && server.security != "none" && FindOffer("STARTTLS")) {
      Expect("220", Ask("STARTTLS"));
      StartTLS();
      // The offers from before TLS no longer count: many servers offer a login only now.
      Greet();
    }
    if (!server.username.empty()) SignIn();
  }

  // Returns the answer, as it can be shown; nothing is checked.
  std::string Ask(const std::string& command) { return MakePlainLine(AskForAll(command)); }
  // Only the beginning of the answer is compared. A code that starts with 4 means a passing
  // trouble and is thrown as TryLater.
  void Expect(std::string_view code, const std::string& answer) {
    if (answer.starts_with(code)) return;
    const TryLater refusal("$lang_messages.ERROR_MAIL_REFUSED", {GetPlace(server), MakePlainLine(answer)});
    if (answer.starts_with('4')) throw refusal;
    // The copy is a mere Error and no longer a TryLater, so Attempt takes the refusal as final.
    throw Error(refusal);
  }

  void SendText(std::string_view mail) {
    Expect("354", Ask("DATA"));
    // A line with a dot alone ends the mail.
    std::string text = ReplaceAll(mail, "\r\n.", "\r\n..");
    // The replacement above needs a line end before the dot, so a dot at the very beginning is
    // doubled here. The server takes the extra dots off again.
    if (text.starts_with('.')) text.insert(0, ".");
    socket->timeoutSeconds = secondsForDelivery;
    // The mark at the end is "\r\n.\r\n"; a mail that ends with a line end already has its first
    // half. A failure to write permits another attempt, unlike a missing answer after it.
    if (!socket->WriteBytes(text + (text.ends_with("\r\n") ? ".\r\n" : "\r\n.\r\n"))) throw MakeLoss();
    const std::string answer = ReadFTPResponse(*socket);
    if (answer.empty()) {  // perhaps it was delivered: a second one would be too many
      throw Error("$lang_messages.ERROR_MAIL_UNCERTAIN", {GetPlace(server), socket->DescribeEnd()});
    }
    Expect("250", answer);
  }
  // The mails are delivered: whether the server says goodbye does not matter.
  void Quit() {
    short events;
    socket->TryToSend("QUIT\r\n", events);
  }

 private:
  std::string AskForAll(const std::string& command) {
    socket->WriteString(command + "\r\n");
    return ReadAnswer();
  }
  std::string ReadAnswer() {
    const std::string answer = ReadFTPResponse(*socket);
    if (answer.empty()) throw MakeLoss();
    return answer;
  }
  ServerAway MakeLoss() {
    return ServerAway("$lang_messages.ERROR_CONNECTION_LOST", {GetPlace(server), socket->DescribeEnd()});
  }

  void Greet() {
    std::string answer = AskForAll("EHLO " + clientName);
    offers.clear();
    if (answer.starts_with('5')) answer = Ask("HELO " + clientName);  // an old server, which offers nothing
    Expect("250", answer);
    // The lines of the answer are joined by blanks here: "250-host 250-STARTTLS 250 AUTH LOGIN"
    // yields "250-host", "STARTTLS" and "AUTH LOGIN", of which the first is dropped. The answer to
    // HELO leaves no offers.
    offers = SplitString(ReplaceAll(answer, " 250 ", " 250-"), " 250-");
    offers.erase(offers.begin());  // the server's name
  }

  // What follows the word in the answer to the greeting, such as "LOGIN PLAIN" behind "AUTH".
  const std::string* FindOffer(std::string_view word) const {
    const auto found = std::ranges::find_if(
        offers, [&](const std::string& offer) { return EqualsIgnoreCase(offer.substr(0, offer.find(' ')), word); });
    // The pointer leads into `offers`, so it holds only until the next Greet.
    return found == offers.end() ? nullptr : &*found;
  }

  // Whoever can pretend to be the server could as well leave out that it knows TLS. So without a login the certificate
  // tells nothing, and many servers have one that nobody signed.
  void StartTLS() {
    // Port 465 or a user name demands a valid certificate unless the preferences say "unchecked";
    // STARTTLS without a login takes any.
    const bool mustBeValid = server.security != "unchecked" && (server.hasTLSFromStart || !server.username.empty());
    const std::string reason =
        socket->StartTLS(server.host, nullptr, mustBeValid ? Certificates::Valid : Certificates::Any);
    // The timeout must be looked at first: it permits another attempt, while a failed handshake is
    // final.
    if (socket->timedOut) throw MakeLoss();
    if (!reason.empty()) throw Error("$lang_messages.ERROR_MAIL_TLS", {GetPlace(server), reason});
    hasTLS = true;
  }

  // Neither debug output nor an error shows what is sent here, even if the server repeats it.
  std::string AskSecretly(const std::string& text) {
    socket->WriteBytes(text + "\r\n");
    const std::string answer = ReadAnswer();
    return text.empty() ? answer : ReplaceAll(answer, text, "*****");
  }

  void SignIn() {
    // A login without encryption goes out only if the preferences say "none" or the server is this
    // machine.
    if (!hasTLS && server.security != "none" && !IsSameMachine(*socket)) {
      throw Error("$lang_messages.ERROR_MAIL_LOGIN_IN_CLEAR", {GetPlace(server)});
    }
    const std::string* offer = FindOffer("AUTH");
    // LOGIN is tried even if the server offers no AUTH at all. So the last branch below is reached
    // only with an offer, and may use the pointer.
    const std::string ways = offer ? ToUpperASCII(*offer) : "LOGIN";
    std::string answer;
    if (HasWord(ways, "LOGIN")) {
      answer = Ask("AUTH LOGIN");
      // Each step needs a 334 before it. Any other answer stays in `answer` and is reported below.
      if (answer.starts_with("334")) answer = AskSecretly(EncodeBase64(server.username));
      if (answer.starts_with("334")) answer = AskSecretly(EncodeBase64(server.password));
    } else if (HasWord(ways, "PLAIN")) {
      // PLAIN wants a zero byte before the name and before the password. A literal "\0" would be
      // an empty string here, hence the count.
      const std::string nul(1, '\0');
      answer = AskSecretly("AUTH PLAIN " + EncodeBase64(nul + server.username + nul + server.password));
    } else {
      throw Error("$lang_messages.ERROR_MAIL_NO_LOGIN", {GetPlace(server), MakePlainLine(*offer)});
    }
    if (!answer.starts_with("235")) {
      throw Error("$lang_messages.ERROR_MAIL_LOGIN", {GetPlace(server), server.username, MakePlainLine(answer)});
    }
  }

  // Only a reference: the server must outlive the connection, as that of a MailDelivery does
  // during an attempt.
  const MailServer& server;
  std::unique_ptr<PISocket> socket;
  std::string clientName;
  bool hasTLS = false;
  std::vector<std::string> offers;
};

void AddToList(std::string& list, const std::string& entry) {
  list += (list.empty() ? "" : ", ") + entry;
}

}  // namespace

MailServer GetMailServer(RunContext& ctx, std::string_view address) {
  const auto place = ParseHostAndPort(address);
  if (!place) throw Error("$lang_messages.ERROR_MAIL_SERVER_NAME", {address});
  MailServer server;
  server.host = place->host;
  // Port 0 means that the address names none, and the default of MailServer stays.
  if (place->port != 0) server.port = place->port;
  server.hasTLSFromStart = server.port == 465;
  ConfigNode* preferences = ctx.processState.preferences;
  server.username = OptionText(preferences, "email.smtp_username");
  server.password = OptionText(preferences, "email.smtp_password");
  server.security = OptionText(preferences, "email.smtp_security");
  // The installation may bring a login for those who have none.
  ConfigNode* root = ctx.processState.root;
  if (server.username.empty()) server.username = OptionText(root, "internal.email.smtp_username");
  if (server.password.empty()) server.password = OptionText(root, "internal.email.smtp_password");
  return server;
}

// Save stores a server in this form and Load reads it back by GetMailServer, so it must remain one
// that ParseHostAndPort understands.
std::string GetPlace(const MailServer& server) {
  return server.host + ":" + std::to_string(server.port);
}

// It holds the time of the first attempt in vain, and is as old as the last one.
static std::string GetAbsenceFile(const MailServer& server) {
  return "MailServerAway-" + GetPlace(server);
}

std::optional<Absence> FindAbsence(const MailServer& server) {
  constexpr int64_t longestPause = 20 * 60;  // of those who try again and again
  const std::string file = GetAbsenceFile(server);
  const int64_t age = GetFileAgeSeconds(GetIpcFilePath(file));
  const std::optional<std::string> begin = ReadIpcFile(file);
  // A record that nobody has renewed for 20 minutes no longer counts. The limit exceeds the
  // longest pause of a task, 15 minutes, so whoever keeps trying keeps the record alive.
  if (!begin || age < 0 || age > longestPause) return {};
  // If the first vain attempt was 1,300 seconds ago and the last one 60, this gives 1,300 and 60.
  return Absence{time(nullptr) - strtoll(begin->c_str(), nullptr, 10), age};
}

MailDelivery::MailDelivery(MailServer itsServer, std::string_view itsSender, std::string_view recipients,
                           std::string_view itsMessage)
    : server(std::move(itsServer)), sender(itsSender), message(itsMessage) {
  // Only the check matters here: `sender` keeps its name for the header, whereas `waiting` holds
  // bare addresses. One bad address stops the whole mail before a connection is opened.
  CheckAddress(sender);
  for (const std::string& address : SplitAddresses(recipients)) waiting.push_back(CheckAddress(address));
  if (waiting.empty()) throw Error("$lang_messages.ERROR_MAIL_ADDRESS", {recipients});
}

// Returns true when it is over: nobody waits any more, or the failure is final. Errors of the
// delivery are kept in `problem` for Finish instead of being thrown.
bool MailDelivery::Attempt(RunContext& ctx) {
  const std::optional<Absence> absence = FindAbsence(server);
  // Less than a minute after a vain attempt the server gets 5 seconds instead of 60, so that many
  // mails in a row do not each wait long.
  const bool wasJustAway = absence && absence->secondsSinceTry < 60;
  postponed.clear();
  problem.clear();
  bool mayTryAgain = true, isAway = false;
  try {
    OfferToAllWhoWait(wasJustAway ? secondsForAbsentServer : secondsForGreeting);
  } catch (const Error& error) {
    mayTryAgain = dynamic_cast<const TryLater*>(&error) != nullptr;
    isAway = dynamic_cast<const ServerAway*>(&error) != nullptr;
    problem = GetErrorText(ctx, error);
  }
  if (!isAway) {
    // Even a refusal shows that the server is there, so its absence ends.
    if (absence) DeleteIpcFile(GetAbsenceFile(server));
  } else if (!wasJustAway) {  // a short attempt tells nothing of a slow server
    // The beginning is kept while the file becomes new: after an absence of 300 seconds, the time
    // 300 seconds ago is written again.
    TryWriteIpcFile(GetAbsenceFile(server), std::to_string(time(nullptr) - (absence ? absence->seconds : 0)));
  }
  return waiting.empty() || !mayTryAgain;
}

// The postponements must go, because Finish names all who wait with the problem and would name the
// same addresses again with their old answers.
void MailDelivery::PutOff(std::string_view reason) {
  postponed.clear();
  problem = reason;
}

// The login is not saved; Load takes it from the preferences as they are then.
void MailDelivery::Save(ConfigNode* node) const {
  std::string recipients;
  for (const std::string& address : waiting) AddToList(recipients, address);
  SetNodeString(node, "server", GetPlace(server));
  SetNodeString(node, "sender", sender);
  SetNodeString(node, "message", message);
  SetNodeString(node, "waiting", recipients);
  SetNodeString(node, "delivered", delivered);
  SetNodeString(node, "refused", refused);
  SetNodeString(node, "postponed", postponed);
  SetNodeString(node, "problem", problem);
}

MailDelivery MailDelivery::Load(RunContext& ctx, ConfigNode* node) {
  const auto value = [&](const char* name) { return std::string(OptionText(node, name)); };
  // The constructor checks the addresses again and raises when nobody waits, so only an unfinished
  // delivery can be loaded.
  MailDelivery delivery(GetMailServer(ctx, value("server")), value("sender"), value("waiting"), value("message"));
  delivery.delivered = value("delivered");
  delivery.refused = value("refused");
  delivery.postponed = value("postponed");
  delivery.problem = value("problem");
  return delivery;
}

void MailDelivery::Finish() const {
  // As long as all share the same fate, the problem alone says enough. It is a finished text
  // already, hence PlainError.
  if (!problem.empty() && delivered.empty() && refused.empty()) throw PlainError(problem);
  std::string without = refused;
  if (!problem.empty()) {
    for (const std::string& address : waiting) AddToList(without, address + " (" + problem + ")");
  }
  if (!postponed.empty()) AddToList(without, postponed);
  if (without.empty()) return;
  const std::string place = GetPlace(server);
  if (delivered.empty()) throw Error("$lang_messages.ERROR_MAIL_RECIPIENTS", {place, without});
  throw Error("$lang_messages.ERROR_MAIL_SOME_RECIPIENTS", {place, without, delivered});
}

void MailDelivery::OfferToAllWhoWait(unsigned patience) {
  SmtpConnection connection(server, patience);
  connection.Expect("250", connection.Ask("MAIL FROM:<" + std::string(GetBareAddress(sender)) + ">"));
  std::vector<std::string> accepted, later;
  std::string refusals, postponements;
  for (const std::string& address : waiting) {
    const std::string answer = connection.Ask("RCPT TO:<" + address + ">");
    // Besides 250 this takes 251 and 252, by which a server accepts an address that it forwards or
    // cannot verify.
    if (answer.starts_with("25")) {
      accepted.push_back(address);
    } else if (answer.starts_with('4')) {
      later.push_back(address);
      AddToList(postponements, address + " (" + answer + ")");
    } else {
      AddToList(refusals, address + " (" + answer + ")");
    }
  }
  if (!refusals.empty()) AddToList(refused, refusals);
  // Until the mail is sent, the accepted still count as waiting: if SendText raises, Finish and
  // the next attempt find them here. The refused are out already and are not asked again.
  waiting = accepted;
  waiting.insert(waiting.end(), later.begin(), later.end());
  // The mail is completed anew for each attempt, so a date that it lacks is that of the attempt.
  if (!accepted.empty()) connection.SendText(CompleteMail(message, sender));
  for (const std::string& address : accepted) AddToList(delivered, address);
  waiting = later;
  postponed = postponements;
  connection.Quit();
}

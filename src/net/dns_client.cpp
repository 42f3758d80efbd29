/*
 * Keeps many reverse lookups under way at once and matches the answers to them by number.
 * SendDNSQuery sends a question and stores it in `queries`; ReadDNSResponses collects messages,
 * repeats or gives up overdue questions, and hands over what has gathered in `answers`. Questions
 * go to the current server, while replaced connections stay in `links` for late answers. Nothing
 * runs in the background, so the caller must keep calling ReadDNSResponses for repeats and
 * timeouts to happen.
 */
#include "net/dns_client.h"

#include <poll.h>
#include <sys/random.h>

#include <algorithm>
#include <fstream>
#include <sstream>
#include <utility>

#include "base/debug_output.h"
#include "config/messages.h"
#include "config/profile.h"
#include "net/dns_connection.h"
#include "net/dns_message.h"

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds timeBetweenChecks = 20ms;
constexpr auto silence = 500ms;    // of a server that has something to answer
constexpr int mostRepeated = 100;  // questions at once: more of them may have been lost because they came at once
constexpr auto silenceAfterFailure = 60s;
// So many questions without any answer tell that the server is not there, and not that one address has no name.
constexpr int mostUnanswered = 5;

// Those of the profile, else those of this machine.
static std::vector<std::string> GetServers(const Profile& profile) {
  std::vector<std::string> servers;
  for (const char* option : {"network.dns_server", "network.secondary_dns_server"}) {
    if (std::string_view server = profile.GetOption(option); !server.empty()) servers.emplace_back(server);
  }
  // One option is enough to leave resolv.conf unread.
  if (!servers.empty()) return servers;
  std::ifstream configuration("/etc/resolv.conf");
  for (std::string line; servers.size() < 2 && std::getline(configuration, line);) {
    std::istringstream words(line);  // a line that is commented out begins with another one
    std::string name, address;
    if (words >> name >> address && name == "nameserver") servers.push_back(address);
  }
  // The list must not be empty: ChangeServer divides by its size, and GiveUp names its first
  // entry.
  if (servers.empty()) servers.push_back("127.0.0.1");
  return servers;
}

DNSClient::DNSClient(const Profile& profile)
    : tcp(profile.GetOptionBool("network.use_tcp_for_dns", false)),
      timeout(std::chrono::seconds(std::max(1, profile.GetOptionInt("network.dns_timeout", 5)))) {
  for (std::string& address : GetServers(profile)) servers.push_back({std::move(address)});
}

// Defined here because the header only declares DNSConnection, which the links must be able to
// delete.
DNSClient::~DNSClient() = default;

void DNSClient::ChangeServer() {
  // Only the pointer is dropped. The link still owns the connection, so its late answers are read.
  connection = nullptr;
  for (size_t tries = 0; tries < servers.size(); tries++) {
    // When all servers refuse, the loop goes full circle and ends at the server where it began.
    current = (current + 1) % servers.size();
    if (!servers[current].refuses) return;
  }
}

// Only when all servers refuse is there nobody to ask.
void DNSClient::NoteRefusal(size_t server) {
  servers[server].refuses = true;
  if (std::all_of(servers.begin(), servers.end(), [](const Server& known) { return known.refuses; })) unanswered++;
  // A late refusal from an earlier server must not move the client away from the current one.
  if (server == current) ChangeServer();
}

bool DNSClient::Connect() {
  // A TCP connection that has taken its share of questions is replaced by a new one to the same
  // server.
  if (connection && connection->HasRoom()) return true;
  for (size_t tries = 0; tries < servers.size(); tries++) {
    if (auto opened = DNSConnection::Open(servers[current].address, tcp)) {
      connection = opened.get();
      links.push_back({std::move(opened), current});
      return true;
    }
    DebugLine(Debug::HostNames, "Failed to connect to DNS server: ", servers[current].address);
    ChangeServer();
  }
  return false;
}

bool DNSClient::Send(Query& query) {
  if (!Connect()) return false;
  connection->Send(query.question);
  // Set even if sending failed: the connection is then no longer alive, and ReadMessages sets this
  // to null so that the question is repeated.
  query.connection = connection;
  query.sent = Clock::now();
  return true;
}

bool DNSClient::SendDNSQuery(std::string_view address) {
  auto now = Clock::now();
  // With at most 32767 questions waiting here, over half of the 65536 numbers are free, so the
  // loop below soon finds one.
  if (address == "0.0.0.0" || now < silentUntil || queries.size() > UINT16_MAX / 2) return false;
  uint16_t id;
  do {
    if (getrandom(&id, sizeof id, 0) != sizeof id) return false;
  } while (queries.contains(id));
  // With a timeout of 5 s the pause begins at 1.25 s and doubles with each repetition: repeats are
  // due after about 1.25 s and 3.75 s, and the next would come after the timeout.
  Query query{std::string(address), MakeDNSQuestion(id, address), now, now, timeout / 4};
  if (query.question.empty() || !Send(query)) return false;
  DebugLine(Debug::HostNames, "Starting DNS lookup of ", address);
  queries.emplace(id, std::move(query));
  // Answers that nobody takes are lost when the system's buffer is full.
  if (queries.size() % 32 == 0) ReadMessages();
  return true;
}

std::vector<DNSAnswer> DNSClient::ReadDNSResponses(RunContext& ctx, bool wait) {
  if (answers.empty() && !queries.empty()) {
    std::vector<pollfd> sockets;
    for (const Link& link : links) sockets.push_back({link.connection->Descriptor(), POLLIN, 0});
    // Without any link this merely sleeps, which keeps a waiting caller from spinning.
    poll(sockets.data(), sockets.size(), wait ? static_cast<int>(timeBetweenChecks.count()) : 0);
  }
  // Messages come before the times, so that an answer that has already arrived is not counted as a
  // timeout.
  ReadMessages();
  CheckTimes(ctx);
  return std::exchange(answers, {});
}

void DNSClient::ReadMessages() {
  for (const Link& link : links) {
    DNSConnection& known = *link.connection;
    for (std::string message = known.Receive(); !message.empty(); message = known.Receive()) {
      TakeMessage(message, link.server);
    }
  }
  auto now = Clock::now();
  std::erase_if(links, [&](const Link& link) {
    const DNSConnection* known = link.connection.get();
    bool isOver = known != connection && (known->IsAnswered() || now - known->GetLastUse() > timeout);
    if (known->IsAlive() && !isOver) return false;
    if (known == connection) connection = nullptr;
    // A connection that ends with questions open counts as a refusal. One that ends after
    // answering them all does not, as TCP servers may close it then.
    if (!known->IsAlive() && !known->IsAnswered()) NoteRefusal(link.server);
    // The connection is about to be deleted. Null keeps no dangling pointer and makes SeemsLost
    // true at once.
    for (auto& [id, query] : queries) {
      if (query.connection == known) query.connection = nullptr;
    }
    return true;
  });
}

void DNSClient::TakeMessage(const std::string& message, size_t server) {
  auto found = message.size() < 12 ? queries.end() : queries.find(ReadDNSNumber(message));
  // A second answer to a repeated question ends here, since the first one has removed the query.
  if (found == queries.end() || !IsDNSAnswer(message, found->second.question)) return;
  Query& query = found->second;
  if (IsDNSRefusal(message)) {
    // With two servers, the first refusal has the question repeated at once; after the second it
    // keeps its connection and waits for its pause.
    if (++query.refusals < servers.size()) query.connection = nullptr;
    return NoteRefusal(server);
  }
  servers[server].refuses = false;
  std::string hostName = ReadDNSHostName(message);
  DebugLine(Debug::HostNames, "Resolved ", query.address, " as ", hostName.empty() ? "nothing" : hostName);
  answers.push_back({std::move(query.address), hostName, true});
  lastAnswer = Clock::now();
  // Answers may come out of order, so an older question must not set this back.
  lastAnswerSent = std::max(lastAnswerSent, query.sent);
  unanswered = 0;
  queries.erase(found);
}

// A server with much to do answers late, but in turn: asking again would only give it more to do.
bool DNSClient::SeemsLost(const Query& query, Clock::time_point now) const {
  if (!query.connection) return true;
  // If a question sent later has been answered, this one was passed over. Otherwise only general
  // silence counts as loss.
  return now - query.sent > query.pause && (lastAnswerSent > query.sent || now - lastAnswer > silence);
}

void DNSClient::CheckTimes(RunContext& ctx) {
  auto now = Clock::now();
  if (now < nextCheck) return;
  nextCheck = now + timeBetweenChecks;

  int repeated = 0;
  for (auto next = queries.begin(); next != queries.end();) {
    Query& query = next->second;
    // Counted from the first sending, so repeats do not extend the timeout.
    if (now - query.asked >= timeout) {
      DebugLine(Debug::HostNames, "DNS lookup of ", query.address, " timed out");
      if (lastAnswer < query.asked) unanswered++;
      answers.push_back({std::move(query.address), "", false});
      next = queries.erase(next);
      continue;
    }
    if (repeated < mostRepeated && SeemsLost(query, now)) {
      // A server that has not answered anything since then may be gone.
      if (repeated++ == 0 && lastAnswer < query.sent) ChangeServer();
      query.pause *= 2;
      Send(query);
    }
    ++next;
  }
  // Only after the loop, because GiveUp empties the map that it walks through.
  if (unanswered >= mostUnanswered) GiveUp(ctx);
}

// Without this a run would wait for every address of the log.
void DNSClient::GiveUp(RunContext& ctx) {
  for (auto& [id, query] : queries) answers.push_back({std::move(query.address), "", false});
  queries.clear();
  // After the silence, it again takes the full number of failures to give up.
  unanswered = 0;
  silentUntil = Clock::now() + silenceAfterFailure;
  if (!std::exchange(hasWarned, true)) ReportWarning(ctx, "$lang_messages.MSG_NO_DNS_ANSWERS", {servers[0].address});
}

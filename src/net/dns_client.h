#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/sstring.h"

class DNSConnection;
class Profile;
class RunContext;

struct DNSAnswer {
  std::string address;
  sstring hostName;  // empty without one
  bool isCertain;    // a server said so; else nobody answered in time
};

// Finds the host names of IPv4 addresses, thousands at once, because the system's resolver answers one question at a
// time. Asks the servers of the profile, else those of the system: the second one where the first is silent.
class DNSClient {
 public:
  explicit DNSClient(const Profile& profile);
  ~DNSClient();

  // Asks for the name of a dotted address. False when it is none, or when no server can be reached.
  bool SendDNSQuery(std::string_view address);
  // The answers that have come since, and the questions that were given up after "network.dns_timeout" seconds. With
  // `wait` it waits a moment when there are none.
  std::vector<DNSAnswer> ReadDNSResponses(RunContext& ctx, bool wait);

 private:
  using Clock = std::chrono::steady_clock;
  struct Query {
    std::string address;
    std::string question;
    Clock::time_point asked;
    Clock::time_point sent;                     // for the last time
    Clock::duration pause;                      // before it may be sent again
    const DNSConnection* connection = nullptr;  // that it was sent on; null when it must be sent again
    size_t refusals = 0;
  };
  struct Server {
    std::string address;
    bool refuses = false;  // its latest answer, or the system in its place, said so
  };
  struct Link {
    std::unique_ptr<DNSConnection> connection;
    size_t server;
  };

  bool Send(Query& query);
  bool Connect();
  void ChangeServer();
  void NoteRefusal(size_t server);
  void ReadMessages();
  void TakeMessage(const std::string& message, size_t server);
  void CheckTimes(RunContext& ctx);
  bool SeemsLost(const Query& query, Clock::time_point now) const;
  void GiveUp(RunContext& ctx);

  std::vector<Server> servers;
  size_t current = 0;                   // the server that is asked
  DNSConnection* connection = nullptr;  // to it, for the next question; null when there is none yet
  const bool tcp;
  const Clock::duration timeout;
  std::vector<Link> links;                      // with the earlier ones, whose answers may be late
  std::unordered_map<uint16_t, Query> queries;  // by the numbers of the questions
  std::vector<DNSAnswer> answers;               // that nobody has asked for yet

  Clock::time_point nextCheck;       // of the times of the queries
  Clock::time_point lastAnswer;      // when a server answered
  Clock::time_point lastAnswerSent;  // when the latest question that was answered had been sent
  int unanswered = 0;                // questions and connections lost since the last answer
  Clock::time_point silentUntil;     // no server answers: nothing is asked until then
  bool hasWarned = false;
};

#include "logsource/dns_client.h"

#include <netdb.h>
#include <poll.h>
#include <sys/random.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>

#include "config/node_access.h"
#include "foundation/debug_output.h"
#include "logsource/log_source_state.h"

namespace {

enum RecordType : uint16_t { typeA = 1, typePTR = 12 };
constexpr size_t headerSize = 12;
constexpr size_t longestName = 255;

void AppendNumber(std::string& message, unsigned number) {
  message += static_cast<char>(number >> 8);
  message += static_cast<char>(number);
}

void AppendDNSLabel(std::string& message, std::string_view label) {
  message += static_cast<char>(label.size());
  message += label;
}

// 10.1.2.3 is asked for as 3.2.1.10.in-addr.arpa. Empty when the text is no address.
std::string MakeQuestion(std::string_view address) {
  uint16_t id = 0;
  if (getrandom(&id, sizeof id, 0) != sizeof id) return {};
  std::string message;
  AppendNumber(message, id);
  AppendNumber(message, 0x0100);  // a standard query; the server is to ask others
  AppendNumber(message, 1);       // one question, and no records
  message.append(6, '\0');
  for (int group = 0; group < 4; group++) {
    size_t dot = address.rfind('.');
    std::string_view label = dot == std::string_view::npos ? address : address.substr(dot + 1);
    if (label.empty() || label.size() > 3 || (dot == std::string_view::npos) != (group == 3)) return {};
    AppendDNSLabel(message, label);
    address = address.substr(0, dot == std::string_view::npos ? 0 : dot);
  }
  AppendDNSLabel(message, "in-addr");
  AppendDNSLabel(message, "arpa");
  message += '\0';
  AppendNumber(message, typePTR);
  AppendNumber(message, 1);  // Internet
  return message;
}

// The servers of the profile, else those of the system.
std::vector<std::string> GetServers(RunContext& ctx) {
  std::vector<std::string> servers;
  for (const char* option : {"network.dns_server", "network.secondary_dns_server"}) {
    if (const char* server = GetOption(ctx, option, ""); *server) servers.push_back(server);
  }
  if (!servers.empty()) return servers;
  auto& systemServers = ctx.State<LogSourceState>().systemDNSServers;
  if (systemServers.empty()) {
    std::ifstream configuration("/etc/resolv.conf");
    for (std::string word; systemServers.size() < 2 && configuration >> word;) {
      if (word == "nameserver" && configuration >> word) systemServers.push_back(word);
    }
  }
  return systemServers;
}

// "address" or "address:port"
int ConnectToServer(const std::string& server, bool tcp) {
  size_t colon = server.find(':');
  bool hasPort = colon != std::string::npos && server.find(':', colon + 1) == std::string::npos;
  std::string host = hasPort ? server.substr(0, colon) : server;
  std::string port = hasPort ? server.substr(colon + 1) : "53";
  addrinfo wanted{};
  wanted.ai_socktype = tcp ? SOCK_STREAM : SOCK_DGRAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), port.c_str(), &wanted, &found) != 0) return -1;
  int connected = socket(found->ai_family, found->ai_socktype | SOCK_CLOEXEC, 0);
  if (connected >= 0 && connect(connected, found->ai_addr, found->ai_addrlen) != 0) {
    close(connected);
    connected = -1;
  }
  freeaddrinfo(found);
  return connected;
}

// Reads the records of an answer. Every position that comes from the message is checked against its end.
class AnswerReader {
 public:
  explicit AnswerReader(std::string_view message) : message(message) {}

  // The name that the first A or PTR record gives; empty without one.
  std::string ReadHostName() {
    unsigned answers = NumberAt(6);
    size_t at = headerSize;
    ReadName(at);
    at += 4;  // type and class of the question
    std::string owner;
    for (unsigned i = 0; i < answers && at < message.size(); i++) {
      std::string name = ReadName(at);
      if (i == 0) owner = name;
      unsigned type = NumberAt(at);
      size_t data = at + 10;
      if (data > message.size()) return {};
      if (type == typeA) return owner;
      at = data + NumberAt(at + 8);
      if (type == typePTR) return ReadName(data);
    }
    return {};
  }

 private:
  unsigned NumberAt(size_t at) const {
    if (at + 2 > message.size()) return 0;
    return static_cast<unsigned char>(message[at]) << 8 | static_cast<unsigned char>(message[at + 1]);
  }

  // Moves behind the name. Names may end with a reference to an earlier place in the message. Empty for one that is
  // damaged or has other than printable characters.
  std::string ReadName(size_t& at) const {
    std::string name;
    size_t place = at;
    bool moved = false;
    while (place < message.size()) {
      auto length = static_cast<unsigned char>(message[place]);
      if (length > 63 && length < 0xC0) return {};
      if (length >= 0xC0) {
        size_t target = NumberAt(place) & 0x3FFF;
        if (!moved) at = place + 2;
        moved = true;
        if (target >= place) return {};  // references lead back, so they come to an end
        place = target;
        continue;
      }
      std::string_view label = message.substr(place + 1, length);
      place += 1 + length;
      if (length == 0) {
        if (!moved) at = place;
        if (!name.empty()) name.pop_back();
        return name;
      }
      for (char c : label) {
        if (c <= ' ' || c > '~') return {};
      }
      name.append(label) += '.';
      if (name.size() > longestName) return {};
    }
    at = message.size();
    return {};
  }

  std::string_view message;
};

}  // namespace

DNSQuery::DNSQuery(int socket, bool tcp, std::string message) : socket(socket), tcp(tcp), message(std::move(message)) {}

DNSQuery::~DNSQuery() {
  close(socket);
}

std::unique_ptr<DNSQuery> SendDNSQuery(RunContext& ctx, std::string_view address) {
  std::string message = address == "0.0.0.0" ? std::string() : MakeQuestion(address);
  if (message.empty()) return nullptr;
  DebugLine(ctx, 'n', "Starting DNS lookup of ", address);
  bool tcp = GetOptionBool(ctx, "network.use_tcp_for_dns", false);
  std::string sent;
  if (tcp) AppendNumber(sent, static_cast<unsigned>(message.size()));
  sent += message;
  for (const std::string& server : GetServers(ctx)) {
    int socket = ConnectToServer(server, tcp);
    if (socket >= 0) {
      auto query = std::make_unique<DNSQuery>(socket, tcp, message);
      if (send(socket, sent.data(), sent.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(sent.size())) return query;
    }
    DebugLine(ctx, 'n', "Failed to connect to DNS server: ", server);
  }
  return nullptr;
}

bool ReadDNSResponse(RunContext& ctx, DNSQuery& query, sstring& hostName) {
  hostName = "";
  char buffer[4096];
  ssize_t n = recv(query.socket, buffer, sizeof buffer, MSG_DONTWAIT);
  if (n < 0) return errno != EAGAIN && errno != EINTR;  // refused: there will be no answer
  std::string_view answer(buffer, static_cast<size_t>(n));
  if (query.tcp) {
    query.received += answer;
    std::string_view all = query.received;
    size_t length = all.size() < 2 ? 0 : static_cast<unsigned char>(all[0]) << 8 | static_cast<unsigned char>(all[1]);
    if (n > 0 && (all.size() < 2 || all.size() < 2 + length)) return false;
    answer = all.substr(std::min<size_t>(all.size(), 2));
  }
  // An answer repeats the number and the question. Anything else was not sent by the server that was asked.
  size_t questionSize = query.message.size() - headerSize;
  bool isAnswer = answer.size() >= query.message.size() && (answer[2] & 0x80) &&
                  answer.substr(0, 2) == query.message.substr(0, 2) &&
                  answer.substr(headerSize, questionSize) == std::string_view(query.message).substr(headerSize);
  if (!isAnswer) return query.tcp;
  hostName = AnswerReader(answer).ReadHostName();
  DebugLine(ctx, 'N', "DNS response: ", hostName.empty() ? sstring("no name") : hostName);
  return true;
}

/*
 * Carries DNS messages over one socket and hides the difference between UDP, where a datagram is a
 * message, and TCP, where messages must be cut out of a stream. Errors only clear `alive`; the
 * owner checks it and replaces the connection.
 */
#include "net/dns_connection.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "net/dns_message.h"
#include "net/sockets.h"

std::unique_ptr<DNSConnection> DNSConnection::Open(const std::string& server, bool tcp) {
  size_t colon = server.find(':');
  bool hasPort = colon != std::string::npos && server.find(':', colon + 1) == std::string::npos;  // else it is IPv6
  int port = hasPort ? std::atoi(server.c_str() + colon + 1) : 53;
  sstring reason;
  int descriptor =
      ConnectDescriptor(hasPort ? server.substr(0, colon) : server, static_cast<uint16_t>(port), !tcp, reason);
  if (descriptor < 0) return nullptr;
  int bufferSize = 1 << 20;  // for thousands of answers at once, if the system allows it
  setsockopt(descriptor, SOL_SOCKET, SO_RCVBUF, &bufferSize, sizeof bufferSize);
  return std::unique_ptr<DNSConnection>(new DNSConnection(descriptor, tcp));
}

DNSConnection::~DNSConnection() {
  close(descriptor);
}

void DNSConnection::Send(const std::string& message) {
  std::string data = message;
  // The high byte goes first: 300 bytes are announced as 1 and 44.
  if (tcp) data.insert(0, {static_cast<char>(message.size() >> 8), static_cast<char>(message.size())});
  // Counted before sending, so a failed send leaves the connection unanswered.
  sent++;
  lastUse = std::chrono::steady_clock::now();
  ssize_t n = send(descriptor, data.data(), data.size(), MSG_NOSIGNAL);
  bool isFull = !tcp && n < 0 && (errno == EAGAIN || errno == ENOBUFS);  // lost like others on their way
  // By TCP a partly sent message also ends the connection, since the server would take the next
  // one for its rest.
  if (n != static_cast<ssize_t>(data.size()) && !isFull) alive = false;
}

std::string DNSConnection::Receive() {
  // One recv may bring several messages. Those left in `received` must be taken first, as poll
  // does not report them.
  std::string message = TakeMessage();
  char buffer[4096];
  while (alive && message.empty()) {
    ssize_t n = recv(descriptor, buffer, sizeof buffer, 0);
    if (n < 0 && errno == EAGAIN) break;
    if (n < 0 && errno == EINTR) continue;
    if (n < 0 || (n == 0 && tcp)) {
      alive = false;
    } else if (tcp) {
      received.append(buffer, static_cast<size_t>(n));
      message = TakeMessage();
    } else {
      message.assign(buffer, static_cast<size_t>(n));
    }
  }
  if (!message.empty()) answered++;
  return message;
}

// By TCP each message has its length in front.
std::string DNSConnection::TakeMessage() {
  if (received.size() < 2) return {};
  size_t length = ReadDNSNumber(received);
  // An empty message would look like "none has arrived" to the caller, so the connection ends
  // instead.
  if (length == 0) alive = false;
  if (received.size() < 2 + length) return {};
  std::string message = received.substr(2, length);
  received.erase(0, 2 + length);
  return message;
}

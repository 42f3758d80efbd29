#pragma once

#include <chrono>
#include <cstddef>
#include <memory>
#include <string>

// One connection to a DNS server, by UDP or TCP. It never waits.
class DNSConnection {
 public:
  // Null when the server, "address" or "address:port", cannot be reached.
  static std::unique_ptr<DNSConnection> Open(const std::string& server, bool tcp);
  ~DNSConnection();
  DNSConnection(const DNSConnection&) = delete;
  DNSConnection& operator=(const DNSConnection&) = delete;

  // Readable when Receive has something to look at.
  int Descriptor() const { return descriptor; }
  // False once the server has refused or ended the connection.
  bool IsAlive() const { return alive; }
  // Whether it takes more questions: by TCP many servers end a connection after a hundred.
  bool HasRoom() const { return alive && (!tcp || sent < mostByTCP); }
  bool IsAnswered() const { return answered == sent; }
  std::chrono::steady_clock::time_point GetLastUse() const { return lastUse; }

  void Send(const std::string& message);
  // The next message that has arrived; empty when there is none.
  std::string Receive();

 private:
  static constexpr size_t mostByTCP = 50;

  DNSConnection(int descriptor, bool tcp) : descriptor(descriptor), tcp(tcp) {}
  std::string TakeMessage();

  const int descriptor;
  const bool tcp;
  bool alive = true;
  size_t sent = 0;
  size_t answered = 0;
  std::chrono::steady_clock::time_point lastUse;
  std::string received;  // by TCP: what is no whole message yet
};

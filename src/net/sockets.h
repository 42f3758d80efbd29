#pragma once

#include <openssl/types.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/sstring.h"

// Whether a peer gets on, over all connections with it. One that sends a byte now and then never falls silent, and
// would keep others waiting for ever.
class Pace {
 public:
  using Duration = std::chrono::steady_clock::duration;

  // With less than so many bytes a second the peer is late.
  explicit Pace(Duration latest, double slowestRate = 100) : latest(latest), slowestRate(slowestRate) {}

  // So long it was waited for so many bytes.
  void Note(Duration waited, size_t bytes);
  bool IsOver() const { return late > latest; }

 private:
  const Duration latest;
  const double slowestRate;
  Duration late{0};
};

// How long to wait for a peer that falls silent, and what to do meanwhile.
struct Patience {
  unsigned timeoutSeconds = 60;
  std::function<void()> whenIdle;  // called several times a second
  std::shared_ptr<Pace> pace;      // null for a peer that may take all time

  // For a server that nobody has proved to be a good one: late by ten times the time-out at the most.
  void ExpectPace();

  // For messages, once the time is over.
  std::string DescribeSilence() const;
};

// Which servers to trust with what is sent over TLS.
enum class Certificates : bool { Valid, Any };

// A TCP connection, with TLS when it was accepted that way or when StartTLS was called. Nothing raises: the flags tell
// why an operation did less than it was asked for. One thread uses it at a time.
class PISocket : public Patience {
 public:
  // Takes over the descriptor of an accepted connection; -1 makes a closed socket. With a TLS context the handshake
  // takes place when the connection is first used, so that a slow client holds up nobody else.
  explicit PISocket(int descriptor = -1, SSL_CTX* tlsContext = nullptr);
  ~PISocket();  // closes
  PISocket(const PISocket&) = delete;
  PISocket& operator=(const PISocket&) = delete;

  // Goes on with TLS, as a client of the given host, whose certificate must be valid. Otherwise returns the reason, and
  // the connection is closed. A server may want to see the same session on a second connection as on the first one.
  // What came in the clear and was not read yet is thrown away: anybody may have added it.
  std::string StartTLS(const std::string& host, const PISocket* first = nullptr,
                       Certificates accepted = Certificates::Valid);

  // What has arrived, at most `size` bytes; waits while there is nothing. 0 after a time-out or at the end.
  size_t Read(char* buffer, size_t size);
  // All `size` bytes, unless the connection ends or falls silent.
  size_t ReadBytes(char* buffer, size_t size);
  // The next line without its line end (LF or CR LF). What came of a line that does not end is returned as it is.
  std::string ReadLine();
  // Takes in what has arrived. Whether ReadLine would return at once: there is a whole line, or the connection has
  // ended, as it does when more than so many bytes come.
  bool HasLine(size_t longest);
  // Whether a read would return at once: there is data, or the peer has closed.
  bool HasData();

  // False when not all of it could be written.
  bool WriteBytes(std::string_view bytes);
  // The same, and debug output shows the text: not for passwords.
  bool WriteString(std::string_view text);

  void Close();
  bool IsOpen() const { return descriptor >= 0; }
  // For messages: why the last operation did less than it was asked for.
  std::string DescribeEnd() const;

  // --- For who serves many connections at once and never waits: one attempt. The number of bytes; 0 when the
  // connection has ended; -1 when the attempt is to be repeated once one of these events (of poll) has come.
  int Descriptor() const { return descriptor; }
  ssize_t TryToReceive(char* buffer, size_t size, short& events);
  ssize_t TryToSend(std::string_view bytes, short& events);
  // Before anything was received over TLS: whether the peer, who has sent something, does not speak it. Then the
  // connection goes on without.
  bool DropTLSWithPlainPeer();
  // Whether the handshake of TLS has not ended yet.
  bool IsGreeting() const;
  // Tells the peer that nothing more will come. What it still sends can be read.
  void FinishWriting();

  bool failed = false;       // the connection could not be made
  bool timedOut = false;     // the last operation gave up waiting
  bool remoteClose = false;  // the peer has closed the connection, or it broke

 private:
  using Deadline = std::chrono::steady_clock::time_point;
  size_t Receive(char* buffer, size_t size);
  ssize_t CheckTLSResult(int result, short& events);
  bool WaitFor(short events, Deadline deadline);

  int descriptor;
  SSL* tls = nullptr;
  bool tlsFailed = false;
  std::string received;  // read from the connection, but not asked for yet
  size_t receivedStart = 0;
};

// Connects to a host name or address. Without `raiseOnFailure` the socket that comes back is marked as failed.
std::unique_ptr<PISocket> ConnectUnixSocket(const std::string& host, uint16_t port, bool raiseOnFailure = true);

// The same below PISocket, also for datagrams: a non-blocking descriptor, or -1 and the reason.
int ConnectDescriptor(const std::string& host, uint16_t port, bool datagrams, std::string& reason,
                      const Patience& patience = {});
// Waits for connections to an address of this machine, or to all of them when the host is empty. A non-blocking
// descriptor, or -1 and the reason; errno is EADDRINUSE when another program has the port, and 0 for an unknown host.
int ListenDescriptor(const std::string& host, uint16_t port, std::string& reason);
// The end of a connection as numbers, such as "192.0.2.5" and 21.
struct SocketAddress {
  std::string host;
  uint16_t port = 0;
  bool isIPv6 = false;
};
SocketAddress GetLocalEnd(int descriptor);
SocketAddress GetRemoteEnd(int descriptor);

// Whether something came to a descriptor in time: data, a new connection, or its end.
bool WaitForInput(int descriptor, const Patience& patience);

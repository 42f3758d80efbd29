#include "net/sockets.h"

#include <fcntl.h>
#include <netdb.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "base/debug_output.h"
#include "base/descriptor.h"
#include "base/errors.h"
#include "base/system_facts.h"

using Clock = std::chrono::steady_clock;

constexpr size_t bufferSize = 16 << 10;
constexpr size_t longestLine = 16 << 20;  // a peer that never ends a line must not fill the memory

static Clock::time_point GetDeadline(const Patience& patience) {
  return Clock::now() + std::chrono::seconds(patience.timeoutSeconds);
}

// Also says yes when the connection broke: the operation that follows finds out.
static bool WaitForEvents(int descriptor, short events, Clock::time_point deadline,
                          const std::function<void()>& whenIdle = {}) {
  const int64_t longestWait = whenIdle ? 100 : INT_MAX;  // in milliseconds
  for (;;) {
    int64_t left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
    pollfd waiting{descriptor, events, 0};
    int ready = poll(&waiting, 1, static_cast<int>(std::clamp<int64_t>(left, 0, longestWait)));
    if (ready > 0) return true;
    if (ready == 0 && left <= 0) return false;
    if (ready < 0 && errno != EINTR) return true;
    if (whenIdle) whenIdle();
  }
}

void Pace::Note(Duration waited, size_t bytes) {
  const std::chrono::duration<double> paid(static_cast<double>(bytes) / slowestRate);
  late = std::max(late + waited - std::chrono::duration_cast<Duration>(paid), Duration(0));
}

void Patience::ExpectPace() {
  pace = std::make_shared<Pace>(10 * std::chrono::seconds(timeoutSeconds));
}

std::string Patience::DescribeSilence() const {
  if (pace && pace->IsOver()) return "it sends almost nothing";
  return "no answer for " + std::to_string(timeoutSeconds) + " seconds";
}

PISocket::PISocket(int descriptor, SSL_CTX* tlsContext) : descriptor(descriptor) {
  if (descriptor < 0) return;
  fcntl(descriptor, F_SETFL, fcntl(descriptor, F_GETFL) | O_NONBLOCK);
  fcntl(descriptor, F_SETFD, FD_CLOEXEC);
  if (!tlsContext) return;
  tls = SSL_new(tlsContext);
  if (tls && SSL_set_fd(tls, descriptor) == 1) {
    SSL_set_accept_state(tls);
    SSL_set_mode(tls, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  } else {
    failed = true;
    Close();  // never in the clear instead
  }
}

PISocket::~PISocket() {
  Close();
}

void PISocket::Close() {
  if (tls) {
    if (!tlsFailed && !remoteClose) SSL_shutdown(tls);  // tells the peer that nothing was cut off
    SSL_free(tls);
    ERR_clear_error();
    tls = nullptr;
  }
  if (descriptor >= 0) close(descriptor);
  descriptor = -1;
}

std::string PISocket::DescribeEnd() const {
  return timedOut ? DescribeSilence() : "it was closed by the server";
}

std::string PISocket::StartTLS(const std::string& host, const PISocket* first, Certificates accepted) {
  received.clear();
  receivedStart = 0;
  std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
  if (context) SSL_CTX_set_default_verify_paths(context.get());
  tls = context ? SSL_new(context.get()) : nullptr;
  if (!tls || SSL_set_fd(tls, descriptor) != 1) {
    Close();
    return "no memory for TLS";
  }
  SSL_set_connect_state(tls);
  SSL_set_mode(tls, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  SSL_set_verify(tls, accepted == Certificates::Valid ? SSL_VERIFY_PEER : SSL_VERIFY_NONE, nullptr);
  const bool isAddress = X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(tls), host.c_str()) == 1;
  if (!isAddress) {
    SSL_set1_host(tls, host.c_str());
    SSL_set_tlsext_host_name(tls, host.c_str());
  }
  if (first && first->tls) SSL_set_session(tls, SSL_get0_session(first->tls));

  int result;
  short events = 0;
  const Deadline deadline = GetDeadline(*this);
  while ((result = SSL_connect(tls)) != 1 && CheckTLSResult(result, events) < 0 && WaitFor(events, deadline)) {
  }
  if (result == 1) return "";
  const long verified = SSL_get_verify_result(tls);
  tlsFailed = true;
  Close();
  if (timedOut) return "no answer";
  return verified == X509_V_OK ? "it does not understand TLS" : X509_verify_cert_error_string(verified);
}

bool PISocket::WaitFor(short events, Deadline deadline) {
  const Clock::time_point start = Clock::now();
  timedOut = !WaitForEvents(descriptor, events, deadline, whenIdle);
  if (pace) pace->Note(Clock::now() - start, 0);
  timedOut = timedOut || (pace && pace->IsOver());
  return !timedOut;
}

ssize_t PISocket::CheckTLSResult(int result, short& events) {
  if (result > 0) return result;
  int error = SSL_get_error(tls, result);
  ERR_clear_error();
  if (error == SSL_ERROR_WANT_READ || error == SSL_ERROR_WANT_WRITE) {
    events = error == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT;
    return -1;
  }
  tlsFailed = error != SSL_ERROR_ZERO_RETURN;
  return 0;
}

static ssize_t CheckResult(ssize_t result) {
  bool again = result < 0 && (errno == EAGAIN || errno == EINTR);
  return again ? -1 : std::max<ssize_t>(result, 0);
}

ssize_t PISocket::TryToReceive(char* buffer, size_t size, short& events) {
  events = POLLIN;
  if (tls) return CheckTLSResult(SSL_read(tls, buffer, static_cast<int>(std::min<size_t>(size, INT_MAX))), events);
  return CheckResult(recv(descriptor, buffer, size, 0));
}

ssize_t PISocket::TryToSend(std::string_view bytes, short& events) {
  events = POLLOUT;
  int size = static_cast<int>(std::min<size_t>(bytes.size(), INT_MAX));
  if (tls) return CheckTLSResult(SSL_write(tls, bytes.data(), size), events);
  return CheckResult(send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL));
}

bool PISocket::DropTLSWithPlainPeer() {
  constexpr char handshake = 0x16;  // the first byte of who speaks TLS
  char first = handshake;
  if (!tls || recv(descriptor, &first, 1, MSG_PEEK) < 1 || first == handshake) return false;
  SSL_free(tls);
  tls = nullptr;
  return true;
}

bool PISocket::IsGreeting() const {
  return tls && !SSL_is_init_finished(tls);
}

void PISocket::FinishWriting() {
  if (tls && !tlsFailed) SSL_shutdown(tls);
  ERR_clear_error();
  shutdown(descriptor, SHUT_WR);
}

size_t PISocket::Receive(char* buffer, size_t size) {
  timedOut = pace && pace->IsOver();
  if (!IsOpen() || size == 0 || timedOut) return 0;
  for (Deadline deadline = GetDeadline(*this);;) {
    short events;
    ssize_t n = TryToReceive(buffer, size, events);
    if (n > 0) {
      if (pace) pace->Note({}, static_cast<size_t>(n));
      DebugLine(Debug::Connections, "Read ", n, " bytes from socket ", descriptor);
      return static_cast<size_t>(n);
    }
    if (n == 0) {
      DebugLine(Debug::Connections, "The peer of socket ", descriptor, " has closed the connection");
      remoteClose = true;
      Close();
      return 0;
    }
    if (!WaitFor(events, deadline)) return 0;
  }
}

size_t PISocket::Read(char* buffer, size_t size) {
  if (receivedStart == received.size()) return Receive(buffer, size);
  size_t n = received.copy(buffer, size, receivedStart);
  receivedStart += n;
  return n;
}

size_t PISocket::ReadBytes(char* buffer, size_t size) {
  size_t done = 0;
  while (done < size) {
    size_t n = Read(buffer + done, size - done);
    if (n == 0) break;
    done += n;
  }
  return done;
}

std::string PISocket::ReadLine() {
  std::string line;
  while (line.size() < longestLine) {
    if (receivedStart == received.size()) {
      received.resize(bufferSize);
      received.resize(Receive(received.data(), bufferSize));
      receivedStart = 0;
      if (received.empty()) return line;
    }
    size_t end = received.find('\n', receivedStart);
    line.append(received, receivedStart, end - receivedStart);
    receivedStart = std::min(end, received.size() - 1) + 1;
    if (end == std::string::npos) continue;
    if (line.ends_with('\r')) line.pop_back();
    DebugLine(Debug::Lines, "Read line from socket ", descriptor, ": \"", line, '"');
    break;
  }
  return line;
}

bool PISocket::HasLine(size_t longest) {
  char buffer[bufferSize];
  short events;
  while (IsOpen()) {
    const ssize_t n = TryToReceive(buffer, sizeof buffer, events);
    if (n < 0) break;
    received.append(buffer, static_cast<size_t>(n));
    if (n == 0 || received.size() > longest) Close();
  }
  return !IsOpen() || received.find('\n', receivedStart) != std::string::npos;
}

bool PISocket::HasData() {
  if (receivedStart < received.size()) return true;
  if (!IsOpen()) return false;
  return (tls && SSL_pending(tls) > 0) || WaitForEvents(descriptor, POLLIN, Clock::now());
}

bool PISocket::WriteBytes(std::string_view bytes) {
  timedOut = false;
  size_t size = bytes.size();
  for (Deadline deadline = GetDeadline(*this); IsOpen() && !bytes.empty();) {
    short events;
    ssize_t n = TryToSend(bytes, events);
    if (n == 0) {
      remoteClose = true;
      Close();
    } else if (n > 0) {
      if (pace) pace->Note({}, static_cast<size_t>(n));
      bytes.remove_prefix(static_cast<size_t>(n));
      deadline = GetDeadline(*this);
    } else if (!WaitFor(events, deadline)) {
      break;
    }
  }
  DebugLine(Debug::Lines, "Wrote ", size - bytes.size(), " of ", size, " bytes to socket ", descriptor);
  return bytes.empty();
}

bool PISocket::WriteString(std::string_view text) {
  if (IsDebugOn(Debug::Connections)) DebugLine(Debug::Connections, "Writing to socket ", descriptor, ": [", text, "]");
  return WriteBytes(text);
}

// 0 when the connection stands.
static int Connect(int descriptor, const addrinfo& address, Clock::time_point deadline,
                   const std::function<void()>& whenIdle) {
  if (connect(descriptor, address.ai_addr, address.ai_addrlen) == 0) return 0;
  if (errno != EINPROGRESS && errno != EINTR) return errno;
  if (!WaitForEvents(descriptor, POLLOUT, deadline, whenIdle)) return ETIMEDOUT;
  int error = 0;
  socklen_t size = sizeof error;
  return getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

int ConnectDescriptor(const std::string& host, uint16_t port, bool datagrams, std::string& reason,
                      const Patience& patience) {
  addrinfo wanted{};
  wanted.ai_socktype = datagrams ? SOCK_DGRAM : SOCK_STREAM;
  wanted.ai_flags = AI_NUMERICSERV;
  addrinfo* addresses = nullptr;
  if (int error = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wanted, &addresses)) {
    reason = error == EAI_SYSTEM ? SystemErrorText(errno) : std::string(gai_strerror(error));
    return -1;
  }
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owned(addresses, freeaddrinfo);
  const Clock::time_point deadline = GetDeadline(patience);
  for (const addrinfo* address = addresses; address; address = address->ai_next) {
    Descriptor descriptor(socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    const int error = descriptor.IsOpen() ? Connect(descriptor.Get(), *address, deadline, patience.whenIdle) : errno;
    if (error == 0) return descriptor.Release();
    reason = SystemErrorText(error);
  }
  return -1;
}

int ListenDescriptor(const std::string& host, uint16_t port, std::string& reason) {
  addrinfo wanted{};
  wanted.ai_family = Contains(host, ':') ? AF_INET6 : AF_INET;
  wanted.ai_socktype = SOCK_STREAM;
  wanted.ai_flags = AI_PASSIVE;
  addrinfo* address = nullptr;
  if (int error = getaddrinfo(host.empty() ? nullptr : host.c_str(), std::to_string(port).c_str(), &wanted, &address)) {
    reason = gai_strerror(error);
    errno = 0;
    return -1;
  }
  const int descriptor = socket(wanted.ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  const int reuse = 1;
  setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
  const int onlyIPv6 = 0;  // "::" serves both, whatever the system is set to
  setsockopt(descriptor, IPPROTO_IPV6, IPV6_V6ONLY, &onlyIPv6, sizeof onlyIPv6);
  const bool listens =
      bind(descriptor, address->ai_addr, address->ai_addrlen) == 0 && listen(descriptor, SOMAXCONN) == 0;
  const int error = errno;
  freeaddrinfo(address);
  if (listens) return descriptor;
  reason = SystemErrorText(error);
  if (descriptor >= 0) close(descriptor);
  errno = error;
  return -1;
}

bool WaitForInput(int descriptor, const Patience& patience) {
  return WaitForEvents(descriptor, POLLIN, GetDeadline(patience), patience.whenIdle);
}

std::unique_ptr<PISocket> ConnectUnixSocket(const std::string& host, uint16_t port, bool raiseOnFailure) {
  std::string reason;
  int descriptor = ConnectDescriptor(host, port, false, reason);
  if (descriptor < 0 && raiseOnFailure) {
    throw Error("$lang_messages.ERROR_CANT_CREATE_SOCKET", {std::to_string(port), host, reason});
  }
  DebugLine(Debug::Connections, descriptor < 0 ? "Cannot connect to " : "Connected to ", host, ":", port, " ", reason);
  auto socket = std::make_unique<PISocket>(descriptor);
  socket->failed = descriptor < 0;
  return socket;
}

using GetName = int (*)(int descriptor, sockaddr* address, socklen_t* size);

static SocketAddress GetAddress(int descriptor, GetName getName) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  getName(descriptor, reinterpret_cast<sockaddr*>(&address), &size);
  char host[NI_MAXHOST] = "", port[NI_MAXSERV] = "";
  getnameinfo(reinterpret_cast<sockaddr*>(&address), size, host, sizeof host, port, sizeof port,
              NI_NUMERICHOST | NI_NUMERICSERV);
  // Who comes by IPv4 to "::", which takes both kinds, is "::ffff:192.0.2.5" there.
  constexpr std::string_view isMapped = "::ffff:";
  const std::string name = std::string_view(host).starts_with(isMapped) ? host + isMapped.size() : host;
  return {name, static_cast<uint16_t>(std::atoi(port)), Contains(name, ':')};
}

SocketAddress GetLocalEnd(int descriptor) {
  return GetAddress(descriptor, getsockname);
}

SocketAddress GetRemoteEnd(int descriptor) {
  return GetAddress(descriptor, getpeername);
}

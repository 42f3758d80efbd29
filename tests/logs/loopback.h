#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <utility>

// A socket of the test's own on a free port of this machine.
class LoopbackSocket {
 public:
  explicit LoopbackSocket(int type) : descriptor(socket(AF_INET, type | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(descriptor, reinterpret_cast<sockaddr*>(&address), size);
    if (type == SOCK_STREAM) listen(descriptor, 5);
    // The address was bound with port 0, so only now can the real port be read back.
    getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
  }
  ~LoopbackSocket() { Close(); }
  LoopbackSocket(const LoopbackSocket&) = delete;
  LoopbackSocket& operator=(const LoopbackSocket&) = delete;

  int Accept() const { return accept4(descriptor, nullptr, nullptr, SOCK_CLOEXEC); }
  void Close() {
    // Leaves -1 behind, so the destructor does nothing after an explicit Close().
    if (descriptor >= 0) close(std::exchange(descriptor, -1));
  }

  int descriptor;
  uint16_t port = 0;
};

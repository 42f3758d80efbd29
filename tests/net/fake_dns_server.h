#pragma once

#include <poll.h>

#include <atomic>
#include <functional>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "logs/loopback.h"

// The answer to a question for the name of an address: one PTR record.
inline std::string MakeDNSAnswer(std::string question, const std::string& name) {
  question[2] = '\x81';
  question[7] = 1;
  std::string data;  // labels with their lengths in front
  for (size_t start = 0, end; start <= name.size(); start = end + 1) {
    end = std::min(name.find('.', start), name.size());
    data += static_cast<char>(end - start) + name.substr(start, end - start);
  }
  data += '\0';
  question += std::string("\xc0\x0c\0\x0c\0\x01\0\0\0\0\0", 11);  // the name of the question, PTR, for 0 seconds
  return question + static_cast<char>(data.size()) + data;
}

// A DNS server on a free port of this machine. A function says what it answers to a question, which is given with the
// address that it asks for.
class FakeDNSServer {
 public:
  using Answer = std::function<std::vector<std::string>(const std::string& question, const std::string& address)>;

  explicit FakeDNSServer(Answer answer, int type = SOCK_DGRAM) : answer(std::move(answer)), socket(type) {
    int size = 4 << 20;
    setsockopt(socket.descriptor, SOL_SOCKET, SO_RCVBUF, &size, sizeof size);
    thread = std::thread([this, type] { type == SOCK_DGRAM ? ServeDatagrams() : ServeConnections(); });
  }
  ~FakeDNSServer() { Stop(); }
  void Stop() {
    stopping = true;
    if (thread.joinable()) thread.join();
  }

  std::string Address() const { return "127.0.0.1:" + std::to_string(socket.port); }
  std::map<std::string, int> questions;  // how often each address was asked for; to be read after Stop

 private:
  std::vector<std::string> Ask(const std::string& question) {
    std::string address;
    for (size_t at = 12, group = 0; group < 4; group++) {
      size_t length = static_cast<unsigned char>(question[at]);
      address = question.substr(at + 1, length) + (group ? "." : "") + address;
      at += 1 + length;
    }
    questions[address]++;
    return answer(question, address);
  }
  bool WaitFor(int descriptor) const {
    pollfd waiting{descriptor, POLLIN, 0};
    while (!stopping) {
      if (poll(&waiting, 1, 10) > 0) return true;
    }
    return false;
  }

  void ServeDatagrams() {
    char buffer[512];
    sockaddr_in client;
    while (WaitFor(socket.descriptor)) {
      socklen_t size = sizeof client;
      auto* address = reinterpret_cast<sockaddr*>(&client);
      ssize_t n = recvfrom(socket.descriptor, buffer, sizeof buffer, 0, address, &size);
      for (const std::string& reply : Ask({buffer, static_cast<size_t>(n)})) {
        sendto(socket.descriptor, reply.data(), reply.size(), 0, address, size);
      }
    }
  }

  // One question for each connection. The answer comes in pieces.
  void ServeConnections() {
    while (WaitFor(socket.descriptor)) {
      int connection = socket.Accept();
      std::string received(512, '\0');
      if (WaitFor(connection)) received.resize(recv(connection, received.data(), received.size(), 0));
      size_t length = static_cast<unsigned char>(received[1]);
      for (const std::string& reply : Ask(received.substr(2, length))) {
        std::string data = std::string{'\0', static_cast<char>(reply.size())} + reply;
        for (char c : data) send(connection, &c, 1, MSG_NOSIGNAL);
      }
      close(connection);
    }
  }

  Answer answer;
  LoopbackSocket socket;
  std::atomic<bool> stopping = false;
  std::thread thread;
};

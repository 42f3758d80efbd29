#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <string>

#include "net/sockets.h"

class RunContext;

// Parses log lines for feeders on other machines, one feeder after the other, on one processor. Whoever connects is a
// stranger until he has said who he is; meanwhile he keeps nobody waiting.
class ParsingServer {
 public:
  // Listens where the command line says, from now on.
  explicit ParsingServer(RunContext& ctx);
  ~ParsingServer();
  ParsingServer(const ParsingServer&) = delete;
  ParsingServer& operator=(const ParsingServer&) = delete;

  SocketAddress GetAddress() const { return GetLocalEnd(listener); }
  // Until a feeder tells it to end.
  void Run();

 private:
  using Clock = std::chrono::steady_clock;

  struct Stranger {
    std::unique_ptr<PISocket> socket;
    std::string challenge;
    Clock::time_point end;  // of our patience
  };

  void AcceptStranger();
  // The first one who has said something that can be looked at; null after a second without any.
  std::unique_ptr<PISocket> FindFeeder(std::string& challenge);
  // False when it tells the server to end.
  bool Serve(PISocket& socket, const std::string& challenge);

  RunContext& ctx;
  int listener;
  std::deque<Stranger> strangers;  // the oldest first
};

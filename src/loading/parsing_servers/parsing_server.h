#pragma once

#include "net/sockets.h"

class RunContext;

// Parses log lines for feeders on other machines, one feeder after the other, on one processor.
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
  bool ServeNextFeeder();

  RunContext& ctx;
  int listener;
};

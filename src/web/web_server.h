#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>

#include "web/connection.h"
#include "web/event_loop.h"
#include "web/page_workers.h"
#include "web/static_files.h"

class RunContext;
class ServerCertificate;

// What the server must know of the preferences. It reads them once.
struct ServerOptions {
  int port = 0;
  size_t workers = 0;
  std::chrono::seconds timeForPage{60};
  uint64_t longestBody = 0;
  std::string directory;  // LogAnalysisInfo, with a "/" at its end
  StaticFiles::MimeTypes mimeTypes;
  std::string trustedProxies;
};

// The server process: one thread, which has all connections. It answers what needs no page by itself and leaves the
// rest to the page workers.
class WebServer {
 public:
  // `listener` is a listening socket that does not block; with a certificate the server speaks HTTPS.
  WebServer(RunContext& ctx, int listener, ServerCertificate* certificate, ServerOptions options);

  // Serves until the process is asked to end (SIGTERM or SIGINT), then lets running pages finish.
  void Run();

 private:
  using Clock = Connection::Clock;

  struct Client {
    std::unique_ptr<Connection> connection;
    bool isNearby;  // on this machine, as a proxy may be
  };

  void Accept();
  void AddClient(int descriptor);
  void MakeRoom();
  void HandleClient(uint64_t id);
  void Serve(uint64_t id, Client& client);
  void Route(uint64_t id, Client& client);
  void Deliver(uint64_t id, HttpAnswer answer);
  void Drop(uint64_t id);
  void CheckTime();
  void GiveBackMemory();
  void Stop();

  RunContext& ctx;
  const int listener;
  ServerCertificate* const certificate;  // null without HTTPS
  const ServerOptions options;
  ClientLimits limits;
  StaticFiles files;
  TagLog tagLog;
  EventLoop loop;
  std::unordered_map<uint64_t, Client> clients;
  std::unordered_map<std::string, int> clientsOfNetwork;
  std::unordered_map<std::string, int> greetingsOfNetwork;  // handshakes of TLS in this turn of the loop
  uint64_t lastId = 0;
  const size_t mostClients;
  PageWorkers workers;
  bool isStopping = false;
};

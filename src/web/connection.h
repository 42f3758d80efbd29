#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "net/sockets.h"
#include "web/http_message.h"
#include "web/shares.h"

// What clients may take: for what they send, and for answers that they do not fetch. All connections share one of
// these.
struct ClientLimits {
  uint64_t longestBody = 0;  // of a request
  Shares memory;             // without a little that each connection has of its own
  Shares disk;               // for files that have no name, and so end with their connection
  uint64_t released = 0;     // of memory, since it was given back to the system
};

// One client's connection. It takes in a request, waits for the answer, sends it, and takes in the next one. Nothing
// here blocks: the server calls Continue when the connection is ready for one of its Events.
class Connection {
 public:
  using Clock = std::chrono::steady_clock;

  Connection(int descriptor, SSL_CTX* tls, std::string peerAddress, ClientLimits& limits);
  ~Connection();

  // Goes on as far as it gets without waiting. True when a request is complete and waits for its Answer.
  bool Continue();
  void Answer(HttpAnswer answer);

  HttpRequest& Request() { return request; }
  const std::string& PeerAddress() const { return peerAddress; }
  const std::string& Network() const { return network; }  // of the peer, as GetNetwork gives it
  int Number() const { return socket.Descriptor(); }
  // What to wait for (events of poll). While the answer is being made, that is only the client's leaving.
  short Events() const { return events; }
  bool IsOver() const { return state == State::Over; }
  bool IsWaiting() const { return state == State::Waiting; }
  // The client speaks HTTP to a server that wants HTTPS.
  bool IsPlain() const { return isPlain; }
  // The next step may be a signature for TLS, which takes a thousand times as long as any other one.
  bool IsGreeting() const { return socket.IsGreeting(); }

  // Ends it when the client has been silent, or slower than anybody who means it, for too long.
  void CheckTime(Clock::time_point now);
  // Between two requests, or with one that does not get complete. The server gives these up first for new
  // connections.
  bool IsIdle() const { return state == State::Reading; }
  Clock::time_point Since() const { return since; }
  // Answers what was asked, and takes no further request.
  void EndSoon();

 private:
  enum class State {
    Reading,   // a request, or waits for one
    Waiting,   // for the answer
    Writing,   // the answer
    Draining,  // all is said; the client may still be sending, and would lose the answer if the connection broke now
    Over,
  };

  void Enter(State next);
  // These return false when there is nothing more to do without waiting.
  bool ReadRequest();
  bool WriteAnswer();
  bool Drain();
  bool Receive();
  bool TakeRequest();
  bool TakeHead();
  int ReadHead(std::string_view head);
  void Refuse(int status);
  bool SendMore();
  bool Hold(uint64_t length);
  bool HoldDisk(const Descriptor& answerFile);

  PISocket socket;
  const std::string peerAddress;
  const std::string network;
  ClientLimits& limits;
  uint64_t held = 0;  // what counts of this connection's memory
  uint64_t heldOnDisk = 0;
  State state = State::Reading;
  short events = 0;
  bool hasSpoken = false;  // the client
  bool isPlain = false;
  Clock::time_point since = Clock::now();  // when the state began
  uint64_t moved = 0;                      // bytes received or sent in this state

  std::string input;  // received, but not taken as part of a request yet
  HttpRequest request;
  bool hasHead = false;  // of the request that is being received
  uint64_t bodyLength = 0;
  bool wantsBody = true;  // of the answer
  bool keepsConnection = false;

  std::string output;
  size_t outputStart = 0;
  Descriptor file;  // what follows the output
  uint64_t fileLength = 0;
  uint64_t fileSent = 0;
  uint64_t sentInTurn = 0;
};

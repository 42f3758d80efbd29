#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <string>

#include "net/sockets.h"
#include "web/http_message.h"

// How much a client may send. All connections share one of these.
struct RequestLimits {
  uint64_t longestBody = 0;
  uint64_t allBodies = 0;   // of the requests that are being received at one time
  uint64_t bodiesHeld = 0;  // how much of that is taken
  std::map<std::string, uint64_t> heldOfNetwork;

  // False when the client, or all together, would have too much: each may take half of what the others leave.
  bool Hold(const std::string& network, uint64_t length);
  void Release(const std::string& network, uint64_t length);
};

// One client's connection. It takes in a request, waits for the answer, sends it, and takes in the next one. Nothing
// here blocks: the server calls Continue when the connection is ready for one of its Events.
class Connection {
 public:
  using Clock = std::chrono::steady_clock;

  Connection(int descriptor, SSL_CTX* tls, std::string peerAddress, RequestLimits& limits);
  ~Connection();

  // Goes on as far as it gets without waiting. True when a request is complete and waits for its Answer.
  bool Continue();
  void Answer(HttpAnswer answer);

  HttpRequest& Request() { return request; }
  const std::string& PeerAddress() const { return peerAddress; }
  int Number() const { return socket.Descriptor(); }
  // What to wait for (events of poll). While the answer is being made, that is only the client's leaving.
  short Events() const { return events; }
  bool IsOver() const { return state == State::Over; }
  bool IsWaiting() const { return state == State::Waiting; }
  // The client speaks HTTP to a server that wants HTTPS.
  bool IsPlain() const { return isPlain; }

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
  bool ReadMoreOfFile();
  void ReleaseBody();

  PISocket socket;
  const std::string peerAddress;
  RequestLimits& limits;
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
  uint64_t bodyHeld = 0;  // this connection's part of RequestLimits::bodiesHeld
  bool wantsBody = true;  // of the answer
  bool keepsConnection = false;

  std::string output;
  size_t outputStart = 0;
  Descriptor file;        // what follows the output
  uint64_t fileLeft = 0;  // of it
  uint64_t sentInTurn = 0;
};

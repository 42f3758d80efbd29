#include "web/connection.h"

#include <poll.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <utility>

#include "base/errors.h"
#include "base/sstring.h"
#include "web/client_address.h"

using namespace std::chrono_literals;

namespace {

constexpr size_t longestHead = 32 << 10;
constexpr uint64_t ownMemory = 8 << 10;        // of each connection, so that ordinary requests are never refused
constexpr uint64_t greetingMemory = 48 << 10;  // of a handshake of TLS, until it has ended
constexpr size_t pieceSize = 64 << 10;

constexpr auto patience = 60s;            // with a client that does nothing
constexpr uint64_t slowestRate = 10'000;  // bytes a second, once the patience is over
constexpr auto drainTime = 2s;
constexpr uint64_t mostDrained = 1 << 20;
constexpr uint64_t turn = 1 << 20;  // bytes that a fast reader gets before others have their turn

}  // namespace

Connection::Connection(int descriptor, SSL_CTX* tls, std::string itsPeerAddress, ClientLimits& limits)
    : socket(descriptor, tls),
      peerAddress(std::move(itsPeerAddress)),
      network(GetNetwork(peerAddress)),
      limits(limits),
      events(POLLIN) {
  if (tls && !Hold(greetingMemory)) Enter(State::Over);
}

Connection::~Connection() {
  Hold(0);
  HoldDisk({});
  limits.released += ownMemory;
}

// False when others need it.
bool Connection::Hold(uint64_t length) {
  const uint64_t before = held;
  if (!limits.memory.Change(network, held, std::max(length, ownMemory) - ownMemory)) return false;
  limits.released += std::max(before, held) - held;
  return true;
}

// The same for the room that a file takes, where it has no name. There is as much for all as the disk has.
bool Connection::HoldDisk(const Descriptor& answerFile) {
  struct stat info = {};
  struct statvfs disk = {};
  const bool isOwn =
      fstat(answerFile.Get(), &info) == 0 && info.st_nlink == 0 && fstatvfs(answerFile.Get(), &disk) == 0;
  const uint64_t length = isOwn ? static_cast<uint64_t>(info.st_size) : 0;
  limits.disk.SetMost(limits.disk.Taken() + length + disk.f_bavail * disk.f_frsize);
  return limits.disk.Change(network, heldOnDisk, length);
}

void Connection::Enter(State next) {
  state = next;
  since = Clock::now();
  moved = 0;
  events = next == State::Waiting ? POLLRDHUP : POLLIN;
}

bool Connection::Continue() {
  const auto step = [this] {
    switch (state) {
      case State::Reading:
        return ReadRequest();
      case State::Writing:
        return WriteAnswer();
      case State::Draining:
        return Drain();
      default:
        return false;
    }
  };
  if (IsWaiting()) return false;
  sentInTurn = 0;
  while (step()) {
  }
  return IsWaiting();
}

// --- Requests

bool Connection::Receive() {
  if (!std::exchange(hasSpoken, true)) isPlain = socket.DropTLSWithPlainPeer();
  char buffer[pieceSize];
  const ssize_t n = socket.TryToReceive(buffer, sizeof buffer, events);
  if (n == 0) Enter(State::Over);
  if (n < 0 && !hasHead && !IsGreeting()) Hold(input.size());
  if (n <= 0) return false;
  if (moved == 0) since = Clock::now();  // the time of a request begins with its first byte
  moved += static_cast<uint64_t>(n);
  if (state == State::Draining) return true;
  input.append(buffer, static_cast<size_t>(n));
  if (!hasHead && !Hold(input.size())) Refuse(503);
  return true;
}

bool Connection::ReadRequest() {
  if (TakeRequest()) return false;
  return state == State::Reading ? Receive() : true;  // a request that was refused has its answer already
}

// True when the request is complete.
bool Connection::TakeRequest() {
  if (!hasHead && !TakeHead()) return false;
  if (input.size() < bodyLength) return false;
  request.body = input.substr(0, bodyLength);
  input = input.substr(bodyLength);  // in new memory, which is as small as it
  hasHead = false;
  Enter(State::Waiting);
  return true;
}

bool Connection::TakeHead() {
  // Some clients send an empty line after the body of a form.
  input.erase(0, std::min(input.find_first_not_of("\r\n"), input.size()));
  const size_t end = input.find("\r\n\r\n");
  if (std::min(end, input.size()) > longestHead) Refuse(431);
  if (end == input.npos || state != State::Reading) return false;

  if (const int status = ReadHead(std::string_view(input).substr(0, end + 4)); status != 0) {
    Refuse(status);
    return false;
  }
  input.erase(0, end + 4);
  hasHead = true;
  wantsBody = request.method != "HEAD";
  keepsConnection = request.isHttp11 && !Contains(ToLowerASCII(request.Header("connection")), "close");
  if (input.size() < bodyLength && Contains(ToLowerASCII(request.Header("expect")), "100-continue")) {
    short ignored;
    socket.TryToSend("HTTP/1.1 100 Continue\r\n\r\n", ignored);
  }
  return true;
}

// The status by which the request is refused; 0 when it is not.
int Connection::ReadHead(std::string_view head) {
  request = {};
  if (const int status = ParseRequestHead(head, request); status != 0) return status;
  if (const int status = GetBodyLength(request, bodyLength); status != 0) return status;
  if (bodyLength > limits.longestBody) return 413;
  return Hold(std::max(head.size() + bodyLength, input.size())) ? 0 : 503;
}

void Connection::Refuse(int status) {
  HttpAnswer answer = MakePlainPage(status, GetStatusText(status).substr(4),
                                    status == 413   ? "The form is larger than this server takes."
                                    : status == 414 ? "The address is too long. Remove some of the filters."
                                    : status == 503 ? "The server has much to do. Try again in a minute."
                                                    : "The server cannot read this request.");
  answer.closesConnection = true;
  std::string().swap(input);  // nothing of it is answered any more
  Answer(std::move(answer));
}

// --- Answers

void Connection::Answer(HttpAnswer answer) {
  request = {};
  if (!Hold(input.size() + answer.body.size()) || !HoldDisk(answer.file)) return Refuse(503);
  if (answer.closesConnection) keepsConnection = false;
  const uint64_t length = answer.Length();

  output = "HTTP/1.1 " + GetStatusText(answer.status) + "\r\nDate: " + FormatHttpDate(time(nullptr)) +
           "\r\nServer: Korvane/" + GetVersionString().c_str() + "\r\n" + answer.headers;
  output += keepsConnection ? "Keep-Alive: timeout=60, max=100\r\nConnection: Keep-Alive\r\n" : "Connection: close\r\n";
  if (answer.status != 304) output += "Content-Length: " + std::to_string(length) + "\r\n";
  output += "\r\n";
  outputStart = 0;

  if (wantsBody && answer.status != 304) {
    output += answer.body;
    file = std::move(answer.file);
    fileLength = length;
    fileSent = 0;
  }
  wantsBody = true;
  Enter(State::Writing);
}

// Pieces of a file are read anew when they could not be sent, so that a slow reader costs no memory. What was announced
// must come: a file that has become shorter ends the connection.
bool Connection::SendMore() {
  char piece[pieceSize];
  const bool isOfFile = outputStart == output.size();
  std::string_view bytes = std::string_view(output).substr(outputStart);
  if (isOfFile) {
    const ssize_t n =
        pread(file.Get(), piece, std::min<uint64_t>(fileLength - fileSent, pieceSize), static_cast<off_t>(fileSent));
    bytes = {piece, static_cast<size_t>(std::max<ssize_t>(n, 0))};
  }
  const ssize_t n = bytes.empty() ? 0 : socket.TryToSend(bytes, events);
  if (n == 0) Enter(State::Over);
  if (n <= 0) return false;
  (isOfFile ? fileSent : outputStart) += static_cast<uint64_t>(n);
  moved += static_cast<uint64_t>(n);
  sentInTurn += static_cast<uint64_t>(n);
  events = POLLOUT;
  return sentInTurn < turn;
}

bool Connection::WriteAnswer() {
  if (outputStart < output.size() || (file.IsOpen() && fileSent < fileLength)) return SendMore();
  file.Close();
  HoldDisk(file);
  std::string().swap(output);
  outputStart = 0;
  Hold(input.size());
  if (!keepsConnection) socket.FinishWriting();
  Enter(keepsConnection ? State::Reading : State::Draining);
  return true;
}

bool Connection::Drain() {
  const bool received = Receive();
  if (moved > mostDrained) Enter(State::Over);
  return received;
}

// --- Time

void Connection::CheckTime(Clock::time_point now) {
  const auto spent = now - since;
  if (state == State::Draining && spent > drainTime) Enter(State::Over);
  if ((state == State::Reading || state == State::Writing) &&
      spent > patience + std::chrono::seconds(moved / slowestRate)) {
    Enter(State::Over);
  }
}

void Connection::EndSoon() {
  keepsConnection = false;
  if (state == State::Reading && moved == 0) Enter(State::Over);
}

/*
 * Listens on a TCP port and hands connections, one at a time, to a ServedFeeder, while newcomers
 * wait in a queue. The constructor takes the port and writes it to a file. Run then goes back and
 * forth between FindFeeder, which accepts newcomers and looks for one whose first line has come,
 * and Serve, which keeps the thread until that conversation is over. The challenge sent with the
 * greeting travels along with the socket, since both proofs are computed from it. An Error in a
 * conversation is reported and sent to that feeder, and the loop goes on.
 */
#include "loading/parsing_servers/parsing_server.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "base/errors.h"
#include "base/system_facts.h"
#include "base/terminal_text.h"
#include "config/ipc_files.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "loading/parsing_servers/protocol.h"
#include "loading/parsing_servers/served_feeder.h"

namespace {

constexpr std::chrono::seconds timeForStranger(10);
constexpr size_t mostStrangers = 50;
constexpr size_t longestWelcome = 4 << 20;  // his first line holds a profile

uint16_t ReadPort(const std::string& text) {
  // The length is checked before std::stoi, which therefore gets at most 99999 and cannot
  // overflow. "65536" has five digits, too, and fails at the last comparison.
  if (!IsAllDigits(text) || text.empty() || text.size() > 5 || std::stoi(text) > UINT16_MAX)
    throw Error("$lang_messages.ERROR_PARSING_SERVER_PORT", {text});
  return static_cast<uint16_t>(std::stoi(text));
}

// For whoever has started the server: he waits for the second file.
void NotePort(RunContext& ctx, uint16_t port) {
  std::string name(OptionText(ctx.processState.volatileNode, "parsing_server_port_filename"));
  if (name.empty()) name = "ManualParsingServerPort";
  TryWriteIpcFile(name, std::to_string(port));
  TryWriteIpcFile(name + ".done", "DONE");
}

// A feeder may be silent for long, but one whose machine is gone must not keep the others out.
void NoticeLostMachine(int descriptor) {
  // A machine that is gone counts as lost after about 30 + 3 * 10 = 60 seconds.
  const int on = 1, secondsOfSilence = 30, secondsBetween = 10, attempts = 3;
  setsockopt(descriptor, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
  setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPIDLE, &secondsOfSilence, sizeof secondsOfSilence);
  setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPINTVL, &secondsBetween, sizeof secondsBetween);
  setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPCNT, &attempts, sizeof attempts);
}

}  // namespace

ParsingServer::ParsingServer(RunContext& ctx) : ctx(ctx) {
  const std::string host = GetNodeString(ctx.processState.commandLine, "parsing_server_hostname");
  const std::string port = GetNodeString(ctx.processState.commandLine, "parsing_server_port");
  std::string reason;
  // Wider than a port: after 65535 it becomes 65536 and the loop ends, where a uint16_t would
  // begin again at 0.
  unsigned next = ReadPort(port);
  do {  // another server may have the port
    listener = ListenDescriptor(host, static_cast<uint16_t>(next), reason);
  } while (listener < 0 && errno == EADDRINUSE && ++next <= UINT16_MAX);
  if (listener < 0) throw Error("$lang_messages.ERROR_STARTING_PARSING_SERVER", {port, host, reason});
  // Asked of the socket, since the port may be a higher one than the command line names.
  NotePort(ctx, GetAddress().port);
}

ParsingServer::~ParsingServer() {
  close(listener);
}

void ParsingServer::Run() {
  for (bool goesOn = true; goesOn;) {
    std::string challenge;
    if (const auto socket = FindFeeder(challenge)) goesOn = Serve(*socket, challenge);
  }
}

void ParsingServer::AcceptStranger() {
  const int descriptor = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
  if (descriptor < 0) {
    // The connection may still be pending, and then poll returns at once: without the pause the
    // loop would spin.
    if (errno != EINTR && errno != EAGAIN) SleepMilliseconds(1000);  // the system has no room
    return;
  }
  SendWithoutDelay(descriptor);
  NoticeLostMachine(descriptor);
  // The 51st pushes out the oldest, whose socket goes with its entry.
  if (strangers.size() == mostStrangers) strangers.pop_front();
  strangers.push_back({std::make_unique<PISocket>(descriptor), MakeChallenge(), Clock::now() + timeForStranger});
  SendLine(*strangers.back().socket, std::string(greeting) + " " + strangers.back().challenge);
}

std::unique_ptr<PISocket> ParsingServer::FindFeeder(std::string& challenge) {
  // Built anew in each round, as the queue changes. The listener has to stay at index 0, where its
  // events are looked up.
  std::vector<pollfd> waiting = {{listener, POLLIN, 0}};
  for (const Stranger& stranger : strangers) waiting.push_back({stranger.socket->Descriptor(), POLLIN, 0});
  if (poll(waiting.data(), waiting.size(), 1000) > 0 && waiting[0].revents) AcceptStranger();

  std::erase_if(strangers, [](const Stranger& stranger) { return Clock::now() > stranger.end; });
  const auto feeder = std::ranges::find_if(
      strangers, [](const Stranger& stranger) { return stranger.socket->HasLine(longestWelcome); });
  if (feeder == strangers.end()) return nullptr;
  // Both are taken out before erase destroys the entry.
  challenge = feeder->challenge;
  auto socket = std::move(feeder->socket);
  strangers.erase(feeder);
  return socket;
}

bool ParsingServer::Serve(PISocket& socket, const std::string& challenge) {
  // Asked now, because the connection may be closed by the time an error is reported.
  const std::string host = socket.IsOpen() ? GetRemoteEnd(socket.Descriptor()).host : "";
  try {
    bool isLast = false;
    TranslateExceptions([&] { isLast = ServedFeeder(ctx, socket, challenge).Serve(); });
    return !isLast;
  } catch (const Error& error) {
    // The answer has to fit into one line, and RaiseComplaint on the other side knows it by its
    // "500 ".
    const std::string reason = MakePlainLine(GetErrorText(ctx, error));
    ReportWarning(ctx, "$lang_messages.MSG_PARSING_SERVER_LOST_FEEDER", {host, reason});
    SendLine(socket, "500 " + reason);
    return true;
  }
}

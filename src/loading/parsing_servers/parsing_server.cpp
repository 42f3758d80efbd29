#include "loading/parsing_servers/parsing_server.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

#include "base/errors.h"
#include "base/system_facts.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "loading/parsing_servers/protocol.h"
#include "loading/parsing_servers/served_feeder.h"

namespace {

uint16_t ReadPort(RunContext& ctx, const std::string& text) {
  if (!IsAllDigits(text) || text.empty() || text.size() > 5 || std::stoi(text) > UINT16_MAX)
    throw Error("$lang_messages.ERROR_PARSING_SERVER_PORT", {text});
  return static_cast<uint16_t>(std::stoi(text));
}

// A feeder may be silent for long, but one whose machine is gone must not keep the others out.
void NoticeLostMachine(int descriptor) {
  const int on = 1, secondsOfSilence = 30, secondsBetween = 10, attempts = 3;
  setsockopt(descriptor, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
  setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPIDLE, &secondsOfSilence, sizeof secondsOfSilence);
  setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPINTVL, &secondsBetween, sizeof secondsBetween);
  setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPCNT, &attempts, sizeof attempts);
}

}  // namespace

ParsingServer::ParsingServer(RunContext& ctx) : ctx(ctx) {
  const std::string host = GetNodeString(ctx, ctx.processState.commandLine, "parsing_server_hostname");
  const std::string port = GetNodeString(ctx, ctx.processState.commandLine, "parsing_server_port");
  std::string reason;
  listener = ListenDescriptor(host, ReadPort(ctx, port), reason);
  if (listener < 0) throw Error("$lang_messages.ERROR_STARTING_PARSING_SERVER", {port, host, reason});
}

ParsingServer::~ParsingServer() {
  close(listener);
}

void ParsingServer::Run() {
  while (ServeNextFeeder()) {
  }
}

// False when it tells the server to end.
bool ParsingServer::ServeNextFeeder() {
  if (!WaitForInput(listener, {})) return true;
  const int descriptor = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
  if (descriptor < 0) {
    if (errno != EINTR && errno != EAGAIN) SleepMilliseconds(1000);  // the system has no room
    return true;
  }
  const std::string host = GetRemoteEnd(descriptor).host;
  SendWithoutDelay(descriptor);
  NoticeLostMachine(descriptor);
  PISocket socket(descriptor);
  try {
    bool isLast = false;
    TranslateExceptions([&] { isLast = ServedFeeder(ctx, socket).Serve(); });
    return !isLast;
  } catch (const Error& error) {
    const std::string reason = MakePlainLine(GetErrorText(ctx, error));
    ReportWarning(ctx, "$lang_messages.MSG_PARSING_SERVER_LOST_FEEDER", {host, reason});
    SendLine(ctx, socket, "500 " + reason);
    return true;
  }
}

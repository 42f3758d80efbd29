/*
 * Holds what both ends of a conversation share: writing the "info" group as one line and reading
 * it back, computing the proofs, and passing lines and bytes through a PISocket. ReceiveOk builds
 * on ReceiveLine and RaiseComplaint, so a lost connection, a complaint and an unexpected answer
 * each raise a PlainError with words of its own.
 */
#include "loading/parsing_servers/protocol.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>

#include "base/cfg_tokenizer.h"
#include "base/digests.h"
#include "base/errors.h"
#include "base/hexadecimal.h"
#include "config/cfg_reader.h"
#include "config/cfg_writer.h"
#include "config/encrypted_values.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "net/sockets.h"

std::string WriteInfo(std::initializer_list<std::pair<std::string_view, std::string_view>> values) {
  std::string text = "info = {\n";
  for (const auto& [name, value] : values) {
    text.append("  ").append(name).append(" = ");
    AppendQuotedValue(text, value);
    text += '\n';
  }
  // The group is built with real line ends, which must not reach the socket: there a line end
  // closes the command.
  return ToConfigLine(text + "}");
}

ConfigNode* ReadInfo(RunContext& ctx, std::string_view text) {
  // Owned until reading has succeeded, so that an exception does not leak the node.
  OwnedNode info(NewNode(ctx, nullptr, "info"));
  ReadConfigFromString(info.get(), FromConfigLine(text), "LOG", CfgKind::Option);
  return info.Release();
}

std::string GetParsingVersion(RunContext& ctx) {
  std::string text = GetVersionString();
  // The order counts, as both sides compare digests of the joined text. A missing list adds
  // nothing.
  for (const char* list : {"spiders", "worms", "search_engines"}) {
    if (ConfigNode* node = ctx.processState.root->GetSubnodeByPath(list)) text += ToConfigText(node);
  }
  return ComputeMD5HexOfString(text);
}

// The word in front makes the two proofs differ: for the challenges a and b, "feeder a b" and
// "server a b" are signed, so neither side can send back what it got.
Proofs::Proofs(const std::string& secret, const std::string& serverChallenge, const std::string& feederChallenge)
    : ofFeeder(SignWithKey(secret, "feeder " + serverChallenge + " " + feederChallenge)),
      ofServer(SignWithKey(secret, "server " + serverChallenge + " " + feederChallenge)) {}

std::string MakeChallenge() {
  // 32 digits without a blank, so that it stays one word in the greeting.
  return ToHexadecimal(MakeRandomBytes(16));
}

void SendWithoutDelay(int descriptor) {
  const int on = 1;
  setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

void SendLine(PISocket& socket, std::string_view line) {
  socket.WriteString(std::string(line) + "\r\n");
}

static void RaiseLostPeer(const PISocket& socket) {
  throw PlainError(socket.timedOut ? "it does not answer" : "it closed the connection");
}

std::string ReceiveLine(PISocket& socket) {
  std::string line = socket.ReadLine();
  // An empty line by itself is a valid line. It means a loss when the wait ran out or the
  // connection is closed.
  if (line.empty() && (socket.timedOut || !socket.IsOpen())) RaiseLostPeer(socket);
  return line;
}

void RaiseComplaint(const std::string& line) {
  if (!line.starts_with("500 ") && !line.starts_with("ERROR ")) return;
  // "500 bad\nmore", with the two characters "\n", gives "it says: bad". Without them find returns
  // npos, and the length is still large enough to take all the rest.
  const size_t start = line.find(' ') + 1;
  throw PlainError("it says: " + line.substr(start, line.find("\\n") - start));
}

std::string ReceiveOk(PISocket& socket) {
  std::string line = ReceiveLine(socket);
  RaiseComplaint(line);
  if (!line.starts_with("200")) throw PlainError("it answered '" + line + "'");
  return line;
}

void ReceiveBytes(PISocket& socket, char* bytes, size_t size) {
  if (socket.ReadBytes(bytes, size) != size) RaiseLostPeer(socket);
}

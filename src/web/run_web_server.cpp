/*
 * Turns options and environment variables into a listening socket and a configured WebServer,
 * publishes its address, and serves until it is asked to end. RunWebServer sets the order: host,
 * certificate, socket, real port, options, address. What fails before the server runs is raised to
 * the caller. What fails while it runs is reported, and ends the process with code 1.
 */
#include "web/run_web_server.h"

#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <memory>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/standard_output.h"
#include "base/system_facts.h"
#include "config/installation.h"
#include "config/ipc_files.h"
#include "config/language.h"
#include "config/node_access.h"
#include "config/size_units.h"
#include "net/host_names.h"
#include "net/sockets.h"
#include "script/interp/evaluate.h"
#include "tasks/error_report.h"
#include "tasks/task_log.h"
#include "web/server_certificate.h"
#include "web/setup.h"
#include "web/web_server.h"

namespace {

// The last source that is set wins: WEB_SERVER_PORT8 over WEB_SERVER_PORT over the option. The
// number stays an int until its range is checked, since 70000 would otherwise turn silently into
// port 4464. 0 is accepted: the system then picks a free port.
uint16_t ChoosePort(RunContext& ctx) {
  int port = GetOptionInt(ctx, "server.web_server_port", 8988);
  for (const char* variable : {"WEB_SERVER_PORT", "WEB_SERVER_PORT8"}) {
    if (const char* value = getenv(variable)) port = atoi(value);
  }
  if (port < 0 || port > UINT16_MAX) throw Error("$lang_messages.ERROR_WEB_SERVER_PORT", {std::to_string(port)});
  return static_cast<uint16_t>(port);
}

// An empty option stands for all addresses: those of IPv4. Where none has come yet, or ever will, "::" takes both
// kinds.
std::string ChooseHost(RunContext& ctx) {
  const std::string host = GetOption(ctx, "server.server_hostname", "");
  const bool knowsIPv6 = FileExists("/proc/net/if_inet6");
  return host.empty() && knowsIPv6 && !HasIPv4Address() ? "::" : host;
}

// The server that has just been stopped may still hold the port: three attempts, a second apart.
int OpenListeningSocket(const std::string& host, uint16_t port) {
  std::string reason;
  int descriptor = ListenDescriptor(host, port, reason);
  // One attempt was made above, two more may follow here. Any other error than a busy port ends
  // the loop at once. The choice of message below relies on errno too, so nothing that could
  // change it may come between the last attempt and those tests.
  for (int i = 0; i < 2 && descriptor < 0 && errno == EADDRINUSE; i++) {
    SleepMilliseconds(1000);
    descriptor = ListenDescriptor(host, port, reason);
  }
  if (descriptor >= 0) return descriptor;
  if (errno == 0) throw Error("$lang_messages.ERROR_RESOLVING_HOSTNAME2", {host});
  if (errno == EACCES) throw Error("$lang_messages.ERROR_PORT_OF_ROOT", {std::to_string(port)});
  if (errno == EADDRNOTAVAIL) throw Error("$lang_messages.ERROR_FOREIGN_ADDRESS", {host});
  throw Error("$lang_messages.ERROR_STARTING_SERVER",
              {std::to_string(port), host.empty() ? "this machine" : host, reason});
}

ServerOptions ReadServerOptions(RunContext& ctx, int port) {
  ServerOptions options{.port = port, .directory = GetLogAnalysisInfoDirectory()};
  // Limited before the conversion: 0 or -3 gives one worker, where a negative number as size_t
  // would ask for an enormous count.
  options.workers = static_cast<size_t>(std::max(GetOptionInt(ctx, "server.maximum_number_of_threads", 8), 1));
  options.longestBody = GetLongestForm(ctx);
  const int seconds = GetOptionInt(ctx, "miscellaneous.ipc_timeout", 0);
  // Zero and negative numbers leave the time that ServerOptions has by itself.
  if (seconds > 0) options.timeForPage = std::chrono::seconds(seconds);
  options.mimeTypes = StaticFiles::ReadTypes(ctx);
  options.trustedProxies = GetOption(ctx, "security.trusted_proxies", "");
  return options;
}

// An error that ends a server which was at work is no reason to stay away, as one that keeps it from starting is.
[[noreturn]] void EndBrokenServer(RunContext& ctx, const Error& error) {
  ReportError(ctx, error);
  // Leaves without running destructors or the end of RunWebServer, so the URL file is not deleted
  // on this way out.
  _exit(1);
}

// Tells the user, and other processes of the installation, where the server is. Returns its address.
std::string PublishAddress(RunContext& ctx, const std::string& host, uint16_t port, bool isHttps) {
  const bool isEveryAddress = host.empty() || host == "::" || host == "0.0.0.0";
  // A certificate knows the host as it is named.
  const bool staysAsNamed = isHttps || Contains(host, ':');
  const std::string ownHost = isEveryAddress ? GetLocalIPAddress() : staysAsNamed ? host : QualifyHostName(host);
  const std::string shownHost = Contains(ownHost, ':') ? "[" + ownHost + "]" : ownHost;
  const std::string url = (isHttps ? "https://" : "http://") + shownHost + ":" + std::to_string(port) + "/";
  SetScriptGlobal(ctx, "SERVING_URL", url);
  PrintServerMessage(ctx, "$lang_messages.SERVING_MESSAGE");
  if (!IsSetUp(ctx)) {
    // GetSetupCode makes the code if there is none yet, and the parameter has to be set before the
    // message that shows it is expanded.
    SetMessageParameter(ctx, "param1", GetSetupCode());
    PrintServerMessage(ctx, "$lang_messages.SETUP_CODE_MESSAGE");
    if (!isHttps) PrintServerMessage(ctx, "$lang_messages.SETUP_HTTPS_MESSAGE");
  }
  LogToMessagesFile("Established server on " + url);
  TryWriteIpcFile("ServerPort", std::to_string(port));
  TryWriteIpcFile("ServerHostname", shownHost);
  TryWriteIpcFile("URL", url);
  return url;
}

}  // namespace

void PrintServerMessage(RunContext& ctx, const char* message) {
  // Without a stream for this kind of output the message is dropped, and only the flush remains.
  if (std::ostream* out = GetDebugStream(Debug::Background)) {
    *out << ExpandText(ctx, message) << std::endl;
  }
  FlushStandardOutput();
}

uint64_t GetLongestForm(RunContext& ctx) {
  return ParseSizeWithUnits(ctx, GetOption(ctx, "server.longest_form", "4MB"));
}

void RunWebServer(RunContext& ctx) {
  // The kernel sends SIGTERM to this process when its parent dies, so that no server is left
  // behind holding the port.
  prctl(PR_SET_PDEATHSIG, SIGTERM);
  WriteTaskLogLine("START_SERVER");
  const std::string host = ChooseHost(ctx);
  // Read before the port is taken, so unusable files raise early. The server gets a bare pointer
  // to it, and this variable, declared first, is destroyed after the server. Null means plain
  // HTTP.
  const std::unique_ptr<ServerCertificate> certificate =
      GetOptionBool(ctx, "server.https", false) ? std::make_unique<ServerCertificate>() : nullptr;
  const int listener = OpenListeningSocket(host, ChoosePort(ctx));
  // Asked of the socket, since the chosen port may have been 0.
  const uint16_t port = GetLocalEnd(listener).port;
  WebServer server(ctx, listener, certificate.get(), ReadServerOptions(ctx, port));
  const std::string url = PublishAddress(ctx, host, port, certificate != nullptr);
  try {
    TranslateExceptions([&] { server.Run(); });
  } catch (const Error& error) {
    EndBrokenServer(ctx, error);
  }
  // Another server may have published its own address in the meantime, and that one has to stay.
  // The text read back ends with a line feed, hence the comparison with one.
  if (ReadIpcFile("URL") == url + "\n") DeleteIpcFile("URL");
}

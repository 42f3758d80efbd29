/*
 * Takes connections from the listener and leads each from its first byte to its last answer,
 * driven by one event loop. Accept hands a descriptor to AddClient; later events go through
 * HandleClient to Serve, which calls Route for each request. Files are answered at once, while
 * pages go to the workers and return through Deliver, which goes on with Serve. Clients are known
 * by number, and AddClient and Drop keep the counts per network in step with them. CheckTime runs
 * about once a second for all that no event announces.
 */
#include "web/web_server.h"

#include <malloc.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <signal.h>
#include <sys/signalfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <tuple>
#include <vector>

#include "base/system_facts.h"
#include "web/client_address.h"
#include "web/peer_query.h"
#include "web/server_certificate.h"

using namespace std::chrono_literals;

namespace {

constexpr auto timeToFinish = 5s;
constexpr size_t descriptorsForTheRest = 100;  // of the process, besides those of clients
constexpr int greetingsInTurn = 2;             // for a network; the others wait, and hold up nobody
constexpr uint64_t muchMemory = 16 << 20;

// As many as the system allows this process. Each may also have a file open.
size_t GetMostClients() {
  // Half, as a client may need two descriptors: a limit of 1024 gives 1024 / 2 - 100 = 412
  // clients, which leaves 200 for the rest. The lower bound of 400 gives 100 and keeps the
  // unsigned difference from wrapping; the upper one gives 19,900.
  return std::clamp<size_t>(RaiseOpenFileLimit(), 4 * descriptorsForTheRest, 40'000) / 2 - descriptorsForTheRest;
}

// The signals that end the server arrive as something to read.
int TakeEndSignals() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGTERM);
  sigaddset(&signals, SIGINT);
  // Without this the signals would end the process at once, as is their default, and signalfd
  // would have nothing to read.
  sigprocmask(SIG_BLOCK, &signals, nullptr);
  return signalfd(-1, &signals, SFD_CLOEXEC | SFD_NONBLOCK);
}

}  // namespace

// `given` is moved away first, so the others read `options`, which the class must declare before
// them. The memory limit is never below the longest body, so that one such body fits.
WebServer::WebServer(RunContext& ctx, int listener, ServerCertificate* certificate, ServerOptions given)
    : ctx(ctx),
      listener(listener),
      certificate(certificate),
      options(std::move(given)),
      limits{.longestBody = options.longestBody,
             .memory = Shares(std::max<uint64_t>(options.longestBody, 64 << 20)),
             .disk = Shares()},
      files(options.directory + "WebServerRoot/", options.mimeTypes),
      tagLog(options.directory + "TagServerLog"),
      mostClients(GetMostClients()),
      workers(loop, options.workers, options.timeForPage,
              [this](uint64_t id, HttpAnswer answer) { Deliver(id, std::move(answer)); }) {}

void WebServer::Run() {
  const int signals = TakeEndSignals();
  loop.Watch(signals, POLLIN, [this, signals](short) {
    signalfd_siginfo info;
    // Empties the descriptor, which would otherwise be reported as readable again.
    while (read(signals, &info, sizeof info) > 0) {
    }
    Stop();
  });
  loop.Watch(listener, POLLIN, [this](short) { Accept(); });

  Clock::time_point nextCheck = Clock::now();
  Clock::time_point end = Clock::time_point::max();
  while (Clock::now() < end && !(isStopping && clients.empty())) {
    // The allowance of greetings is for one turn of the loop; those put off are reported again in
    // the next.
    greetingsOfNetwork.clear();
    loop.Run(1000);
    // Set once, when the stop is first noticed. Clients that have not finished by then are not
    // waited for.
    if (isStopping && end == Clock::time_point::max()) end = Clock::now() + timeToFinish;
    if (Clock::now() < nextCheck) continue;
    nextCheck = Clock::now() + 1s;
    CheckTime();
  }
  close(signals);
}

void WebServer::Stop() {
  // A second signal must not close the listener again, as its number may belong to something else
  // by then.
  if (isStopping) return;
  isStopping = true;
  loop.Forget(listener);
  close(listener);
  // Only asks them to end. Dropping is left to CheckTime, since it would change the map during
  // this loop.
  for (const auto& [id, client] : clients) client.connection->EndSoon();
  CheckTime();
}

// --- Clients

// When no more can be taken, some go of the address that has most of them, first those that have been idle for the
// longest time: whoever opens thousands only closes his own.
void WebServer::MakeRoom() {
  if (clients.size() < mostClients) return;
  using Rank = std::tuple<int, bool, bool, Clock::time_point, uint64_t>;
  // The smallest ranks go. A network with 500 clients has -500 and comes before one with -3.
  // Within it false sorts before true: first the idle, then the others that wait for no page, then
  // those that do; in each group the oldest first.
  std::vector<Rank> ranks;
  for (const auto& [id, client] : clients) {
    const Connection& connection = *client.connection;
    ranks.emplace_back(-clientsOfNetwork[connection.Network()], !connection.IsIdle(), connection.IsWaiting(),
                       connection.Since(), id);
  }
  // Takes about one in a hundred at once, 5 of 412, so that not every further client needs a new
  // ranking. There are at least 100 clients here, so the end lies within the list.
  const auto end = ranks.begin() + static_cast<ptrdiff_t>(1 + mostClients / 100);
  std::ranges::nth_element(ranks, end);
  for (auto rank = ranks.begin(); rank != end; ++rank) {
    const uint64_t id = std::get<uint64_t>(*rank);
    // Before Drop, because an answer for a number that is gone would make clients.at() in Deliver
    // throw.
    if (clients.at(id).connection->IsWaiting()) workers.GiveUp(id);
    Drop(id);
  }
}

void WebServer::Accept() {
  // Limited, so that a rush of new clients does not keep those already here waiting.
  for (int taken = 0; taken < 100; taken++) {
    const int descriptor = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (descriptor >= 0) {
      AddClient(descriptor);
    } else if (errno == EAGAIN) {
      return;
    } else if (errno != EINTR && errno != ECONNABORTED) {
      // The listener would stay readable and wake the loop without pause.
      return loop.SetEvents(listener, 0);  // the system has no room; CheckTime tries again
    }
  }
}

void WebServer::AddClient(int descriptor) {
  // Before the new client is entered, so that he can't be among those who go.
  MakeRoom();
  const int atOnce = 1;
  setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &atOnce, sizeof atOnce);
  const std::string address = GetRemoteEnd(descriptor).host;
  SSL_CTX* const tls = certificate ? certificate->GetContext() : nullptr;

  // Numbers are not used again, unlike descriptors, so a late answer can't reach another client.
  const uint64_t id = ++lastId;
  // The second member is true when both ends have the same address, as with a browser on the
  // server's own machine.
  Client& client = clients[id] = {std::make_unique<Connection>(descriptor, tls, address, limits),
                                  address == GetLocalEnd(descriptor).host};
  clientsOfNetwork[client.connection->Network()]++;
  loop.Watch(descriptor, POLLIN, [this, id](short) { HandleClient(id); });
  // Only now, because Drop undoes both the count and the watch.
  if (client.connection->IsOver()) Drop(id);
}

// The number must exist. Network and descriptor are read before the erase, which destroys the
// connection; references to the client are invalid afterwards.
void WebServer::Drop(uint64_t id) {
  const auto client = clients.find(id);
  const auto network = clientsOfNetwork.find(client->second.connection->Network());
  if (--network->second == 0) clientsOfNetwork.erase(network);
  loop.Forget(client->second.connection->Number());
  clients.erase(client);
}

void WebServer::HandleClient(uint64_t id) {
  Client& client = clients.at(id);
  const Connection& connection = *client.connection;
  // The third greeting of a network in one turn is left unread.
  if (connection.IsGreeting() && ++greetingsOfNetwork[connection.Network()] > greetingsInTurn) return;
  if (!connection.IsWaiting()) return Serve(id, client);
  workers.GiveUp(id);  // he has gone
  Drop(id);
}

// Goes on until the client, or a page, has to be waited for.
void WebServer::Serve(uint64_t id, Client& client) {
  Connection& connection = *client.connection;
  while (connection.Continue()) Route(id, client);
  if (connection.IsOver()) {
    Drop(id);
  } else {
    loop.SetEvents(connection.Number(), connection.Events());
  }
}

static HttpAnswer LeadToHttps(const HttpRequest& request) {
  const std::string address = "https://" + CleanHeaderValue(request.Header("host")) + request.target;
  HttpAnswer answer = MakePlainPage(303, "HTTPS", "This server speaks HTTPS: begin the address with https://");
  answer.headers += "Location: " + address + "\r\n";
  answer.closesConnection = true;
  return answer;
}

void WebServer::Route(uint64_t id, Client& client) {
  Connection& connection = *client.connection;
  HttpRequest& request = connection.Request();
  if (connection.IsPlain()) return connection.Answer(LeadToHttps(request));
  const bool isReading = request.method == "GET" || request.method == "HEAD";
  if (!isReading && request.method != "POST") {
    return connection.Answer(MakePlainPage(501, "Not Implemented", "The server does not know this kind of request."));
  }
  // The request is moved away here; what follows must read page.http.
  PageRequest page{.http = std::move(request), .isSecure = certificate != nullptr, .port = options.port};
  page.SetClient(connection.PeerAddress(), client.isNearby, options.trustedProxies);
  if (page.http.Path() != "/" && !IsPeerQuery(page.http)) {
    const bool isTag = isReading && TagLog::IsTag(page.http.target);
    if (isTag) tagLog.Add(page.http.target, page.clientAddress);
    HttpAnswer answer = files.Answer(page.http);
    // A tag is noted above and still answered like a file, but its connection ends.
    answer.closesConnection = isTag;
    return connection.Answer(std::move(answer));
  }
  if (!workers.Add(id, std::move(page))) {
    connection.Answer(MakeBusyPage());
  }
}

void WebServer::Deliver(uint64_t id, HttpAnswer answer) {
  Client& client = clients.at(id);
  // Makes this answer the last one, so that Run need not wait for an idle client.
  if (isStopping) answer.closesConnection = true;
  client.connection->Answer(std::move(answer));
  Serve(id, client);
}

// Freed memory stays with the process otherwise, below whatever came last.
void WebServer::GiveBackMemory() {
  // Trimming goes through the whole heap, so it waits until 16 MiB have come together.
  if (limits.released < muchMemory) return;
  limits.released = 0;
  malloc_trim(0);
}

void WebServer::CheckTime() {
  tzset();  // somebody may have changed the time zone of the machine, in which page tags are noted
  const Clock::time_point now = Clock::now();
  // Collected first, because Drop erases from the map that the loop goes through.
  std::vector<uint64_t> over;
  for (const auto& [id, client] : clients) {
    client.connection->CheckTime(now);
    if (client.connection->IsOver()) over.push_back(id);
  }
  for (const uint64_t id : over) Drop(id);
  GiveBackMemory();
  // Takes up listening again after Accept has paused it. When stopping, the listener is already
  // closed.
  if (!isStopping) loop.SetEvents(listener, POLLIN);
  if (certificate) certificate->ReadIfRenewed(ctx);
  workers.CheckTime(now);
}

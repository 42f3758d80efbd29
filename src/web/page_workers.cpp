#include "web/page_workers.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <algorithm>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/processes.h"
#include "base/system_facts.h"
#include "tasks/safe_points.h"
#include "web/client_address.h"
#include "web/cookies.h"

using namespace std::chrono_literals;

namespace {

constexpr size_t longestQueue = 1'000;
constexpr int pagesOfOneWorker = 1'000;  // fewer would cost a busy server a quarter of its pages
constexpr auto timeOfOneWorker = 5min;   // from its first page on
constexpr auto restWhenMemoryIsShort = 10s;
constexpr auto timeToEnd = 1s;
constexpr size_t mostHanging = 100;       // of processes that wait for a folder and cannot even be ended
constexpr auto timeForPageInstead = 60s;  // it is short, but the machine may be busy
constexpr auto longestWriting = 1h;
constexpr auto longestPause = 30s;
constexpr size_t mostSessions = 10'000;
constexpr size_t mostSignIns = 2;
constexpr const char* userMark = "user ";        // begins the name of an asker who has signed in
constexpr const char* browserMark = "browser ";  // ... of one who has done so before

bool IsUser(const std::string& asker) {
  return asker.starts_with(userMark);
}

// Who may be asking, before he has signed in: somebody of a network, or the user of a browser. Wrong passwords count
// for each of them, so that nobody is kept out by those who guess beside him.
std::string GetStranger(const PageRequest& request) {
  const std::string mark(GetBrowserMark(request));
  return IsBrowserMark(mark) ? browserMark + mark : GetNetwork(request.clientAddress);
}

}  // namespace

PageWorkers::PageWorkers(EventLoop& loop, size_t count, std::chrono::seconds timeForPage, Deliver deliver)
    : loop(loop), count(std::max<size_t>(count, 1)), timeForPage(timeForPage), deliver(std::move(deliver)) {
  StartMissingWorkers(Clock::now());
}

// Whoever has started the server finds none of its processes behind it, unless one must end what it writes.
PageWorkers::~PageWorkers() {
  for (const auto& [pid, worker] : workers) {
    kill(pid, SIGTERM);
    ended.push_back(pid);
  }
  const auto end = Clock::now() + timeToEnd;
  for (const pid_t pid : ended) {
    while (waitpid(pid, nullptr, WNOHANG) == 0 && Clock::now() < end) SleepMilliseconds(1);
  }
}

// --- Processes

void PageWorkers::StartWorker() {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
    throw PlainError("Cannot start a process that makes pages: " + SystemErrorText(errno));
  }
  const Descriptor workersEnd(ends[1]);  // is open in the worker alone, so that its end is noticed
  fcntl(ends[0], F_SETFL, O_NONBLOCK);
  const int pid = static_cast<int>(StartOwnProcess({"page_worker"}, ends[1]));
  auto& worker = workers[pid] = std::make_unique<Worker>(ends[0], pid);
  loop.Watch(ends[0], POLLIN, [this, &worker = *worker](short events) { HandleWorker(worker, events); });
}

void PageWorkers::StartMissingWorkers(Clock::time_point now) {
  if (now < nextStart) return;
  while (workers.size() < count) StartWorker();
}

void PageWorkers::HandleWorker(Worker& worker, short events) {
  if (events & POLLOUT && !worker.channel.Flush()) loop.SetEvents(worker.channel.Number(), POLLIN);
  if (!(events & ~POLLOUT)) return;
  const bool isAlive = worker.channel.Receive();
  while (auto message = worker.channel.Take()) HandleMessage(worker, std::move(*message));
  if (!isAlive) {
    HandleEnd(worker);
  } else if (worker.isUsedUp && !worker.job) {
    Dismiss(worker);
    StartMissingWorkers(Clock::now());
  }
}

void PageWorkers::HandleMessage(Worker& worker, std::vector<std::string> message) {
  if (message[0] == "ready") {
    worker.isReady = true;
    pause = 0s;
  } else if (message[0] == "answer") {
    HandleAnswer(worker, message);
  } else if (message[0] == "may_check_password") {
    AnswerPasswordQuestion(worker, message[1], !message[2].empty());
  } else if (message[0] == "checked_password") {
    failedSignIns.Note(GetStranger(worker.job->request), message[1], !message[2].empty(), Clock::now());
  }
  AssignJobs();
}

void PageWorkers::HandleAnswer(Worker& worker, const std::vector<std::string>& message) {
  const auto& [status, headers, body, user, newSession, last] =
      std::tie(message[1], message[2], message[3], message[4], message[5], message[6]);
  const std::unique_ptr<Job> job = std::move(worker.job);
  worker.lastAnswer = Clock::now();
  if (worker.pagesMade == 0) worker.firstAnswer = worker.lastAnswer;
  if (++worker.pagesMade >= pagesOfOneWorker || !last.empty()) worker.isUsedUp = true;
  HttpAnswer answer{std::stoi(status), headers, body, worker.channel.TakeFile()};
  const std::string session(newSession.empty() ? GetSessionCookie(job->request) : newSession);
  if (!user.empty() && !session.empty()) {
    if (usersOfSessions.size() >= mostSessions) usersOfSessions.clear();
    usersOfSessions[session] = user;
    if (networksOfUsers.size() >= mostSessions) networksOfUsers.clear();
    networksOfUsers.insert(GetNetwork(job->request.clientAddress));
  }
  if (job->client) deliver(job->client, std::move(answer));
}

// Checking a password takes much time and memory on purpose: only few strangers get that at once, and one address has
// one of them. The others wait in the queue, where they hold up nobody who has signed in.
bool PageWorkers::MaySignIn(const std::string& asker) const {
  size_t others = 0;
  for (const auto& [pid, worker] : workers) {
    if (!worker->job || !worker->job->isSignIn) continue;
    if (worker->job->asker == asker) return false;
    others++;
  }
  return others < std::clamp<size_t>(count / 2, 1, mostSignIns);
}

void PageWorkers::AnswerPasswordQuestion(Worker& worker, const std::string& username, bool isKnown) {
  const int wait = failedSignIns.GetWait(GetStranger(worker.job->request), username, isKnown, Clock::now());
  const bool isItsTurn = wait != 0 || isKnown || worker.job->isSignIn || MaySignIn(worker.job->asker);
  worker.job->isSignIn = !isKnown;
  worker.channel.Send({isItsTurn ? std::to_string(wait) : "later"});
  if (isItsTurn) return;
  std::unique_ptr<Job> job = std::move(worker.job);
  if (!job->client) return;
  const size_t waiting = std::ranges::count_if(queue, [](const auto& other) { return other->isSignIn; });
  if (waiting < longestQueue / 2) {
    queue.push_back(std::move(job));
  } else {
    deliver(job->client, MakeBusyPage());
  }
}

// It ends when it finds its channel closed. Its object is gone afterwards.
void PageWorkers::Dismiss(Worker& worker) {
  loop.Forget(worker.channel.Number());
  ended.push_back(worker.pid);
  workers.erase(worker.pid);
}

// The object of the worker is gone afterwards.
void PageWorkers::HandleEnd(Worker& worker) {
  const std::unique_ptr<Job> job = std::move(worker.job);
  const bool tookTooLong = worker.askedToEnd != Clock::time_point();
  if (!worker.isReady) {
    pause = std::clamp<std::chrono::seconds>(2 * pause, 1s, longestPause);
    nextStart = Clock::now() + pause;
  }
  Dismiss(worker);
  StartMissingWorkers(Clock::now());

  if (!job || !job->client) return;
  if (tookTooLong && job->request.pageInstead.empty()) {
    ShowInstead(std::move(*job), "too_long");
  } else {
    deliver(job->client,
            MakePlainPage(500, "No page",
                          "The process that made this page has ended before it was done, often for lack of "
                          "memory. Go back and try again; the file TaskLog may say more."));
  }
}

// --- Requests

// Each visitor may have as many requests in the queue as there are places left: one who sends thousands takes half of
// it, and there is always room for somebody else. Strangers never take the places of users, nor of those who are about
// to sign in where users are, or where they have done so before.
bool PageWorkers::Add(uint64_t client, PageRequest request) {
  auto job = std::make_unique<Job>(Job{client, std::move(request)});
  job->asker = GetAsker(job->request);
  size_t own = 0, ofHisKind = 0;
  for (const auto& waiting : queue) {
    own += waiting->asker == job->asker;
    ofHisKind += IsKnown(waiting->asker) == IsKnown(job->asker);
  }
  if (ofHisKind + own >= longestQueue) return false;
  queue.push_back(std::move(job));
  AssignJobs();
  return true;
}

bool PageWorkers::IsKnown(const std::string& asker) const {
  return IsUser(asker) || asker.starts_with(browserMark) || networksOfUsers.contains(asker);
}

// One visitor with many windows must not keep the others waiting.
std::string PageWorkers::GetAsker(const PageRequest& request) const {
  const auto user = usersOfSessions.find(std::string(GetSessionCookie(request)));
  return user == usersOfSessions.end() ? GetStranger(request) : userMark + user->second;
}

bool PageWorkers::HasHisShare(const std::string& asker) const {
  const size_t busy = std::ranges::count_if(workers, [&](const auto& entry) {
    const Job* job = entry.second->job.get();
    return job && job->asker == asker;
  });
  return busy >= std::max<size_t>(count / 2, 1);
}

PageWorkers::Worker* PageWorkers::FindFreeWorker() {
  for (const auto& [pid, worker] : workers) {
    if (worker->isReady && !worker->job && !worker->isUsedUp) return worker.get();
  }
  return nullptr;
}

// The oldest request first.
void PageWorkers::AssignJobs() {
  for (auto next = queue.begin(); next != queue.end();) {
    Worker* worker = FindFreeWorker();
    if (!worker) return;
    if (HasHisShare((*next)->asker) || ((*next)->isSignIn && !MaySignIn((*next)->asker))) {
      ++next;
      continue;
    }
    worker->job = std::move(*next);
    next = queue.erase(next);
    worker->jobStart = Clock::now();
    worker->job->request.pagesAtOnce =
        std::ranges::count_if(workers, [](const auto& entry) { return entry.second->job != nullptr; });
    const std::vector<std::string> texts = worker->job->request.Pack();
    worker->channel.Send({texts.begin(), texts.end()}, Descriptor(fcntl(comparedBlocks.Get(), F_DUPFD_CLOEXEC, 0)));
    loop.SetEvents(worker->channel.Number(), worker->channel.Flush() ? POLLIN | POLLOUT : POLLIN);
  }
}

void PageWorkers::ShowInstead(Job job, const char* page) {
  job.request.pageInstead = page;
  queue.push_front(std::make_unique<Job>(std::move(job)));
  AssignJobs();
}

void PageWorkers::GiveUp(uint64_t client) {
  const auto isHis = [&](const auto& job) { return job && job->client == client; };
  const auto waiting = std::ranges::find_if(queue, isHis);
  if (waiting != queue.end()) {
    (*waiting)->client = 0;
    // What changes something is done all the same: the client may have seen his click as done. Strangers change
    // nothing.
    if (!IsUser((*waiting)->asker) || (*waiting)->request.http.method != "POST") queue.erase(waiting);
  }
  for (const auto& [pid, worker] : workers) {
    if (!isHis(worker->job)) continue;
    worker->job->client = 0;
    if (worker->job->request.http.method != "POST") worker->jobStart -= timeForPage - timeToEnd;
  }
}

// --- Time

void PageWorkers::CheckTime(Clock::time_point now) {
  std::erase_if(ended, [](pid_t pid) { return waitpid(pid, nullptr, WNOHANG) != 0; });
  std::vector<Worker*> all;
  for (const auto& [pid, worker] : workers) all.push_back(worker.get());
  const bool isMemoryShort = IsMemoryShort();
  for (Worker* worker : all) {
    if (worker->job) {
      CheckJob(*worker, now);
    } else if (worker->pagesMade > 0 && (now - worker->firstAnswer > timeOfOneWorker ||
                                         (isMemoryShort && now - worker->lastAnswer > restWhenMemoryIsShort))) {
      Dismiss(*worker);
    }
  }
  StartMissingWorkers(now);
}

void PageWorkers::CheckJob(Worker& worker, Clock::time_point now) {
  if (worker.askedToEnd == Clock::time_point()) {
    if (now - worker.jobStart < (worker.job->request.pageInstead.empty() ? timeForPage : timeForPageInstead)) return;
    kill(worker.pid, SIGTERM);
    worker.askedToEnd = now;
    worker.isUsedUp = true;  // if it ends its page all the same, it may end itself at any moment
  } else if (now - worker.askedToEnd < timeToEnd) {
    return;
  } else if (!IsEndSignalHeldBack(worker.pid) && ended.size() < mostHanging) {
    kill(worker.pid, SIGTERM);  // again, in case that it was writing before
    HandleEnd(worker);          // it ends when the folder that it waits for answers
  } else if (worker.job->client) {
    // It is writing something that the next request would have to begin again: let it finish, and show that to whoever
    // waits.
    Job job = *worker.job;
    worker.job->client = 0;
    ShowInstead(std::move(job), "building");
  } else if (now - worker.askedToEnd > longestWriting) {
    kill(worker.pid, SIGKILL);
  }
}

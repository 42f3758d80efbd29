#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "engine/items/compared_blocks.h"
#include "web/event_loop.h"
#include "web/message_channel.h"
#include "web/page_request.h"
#include "web/sign_in_guard.h"

// The processes that make the pages, each one page at a time, and the requests that wait for them. One that dies is
// replaced, as is one that has made pages for some minutes: what pages take ends with their process, and nothing has to
// be given back before. Pages that take too long are given up, but never while something is being written that the next
// request would have to begin again.
class PageWorkers {
 public:
  using Clock = std::chrono::steady_clock;
  // Gets the answer for a client, who is known here by a number.
  using Deliver = std::function<void(uint64_t client, HttpAnswer answer)>;

  // The processes are started at once, and end with this object.
  PageWorkers(EventLoop& loop, size_t count, std::chrono::seconds timeForPage, Deliver deliver);
  ~PageWorkers();

  // False when too many requests wait already, of this visitor or of all.
  bool Add(uint64_t client, PageRequest request);
  // The client has closed the connection: what only he would have seen is given up.
  void GiveUp(uint64_t client);
  // Call it about once a second.
  void CheckTime(Clock::time_point now);

 private:
  struct Job {
    uint64_t client = 0;  // 0 when he has gone
    PageRequest request;
    std::string asker;      // who counts as one and the same visitor
    bool isSignIn = false;  // of a stranger, whose password is to be checked; known once a worker has looked at it
  };
  struct Worker {
    Worker(int descriptor, pid_t pid) : channel(descriptor), pid(pid) {}
    MessageChannel channel;
    pid_t pid;
    bool isReady = false;
    std::unique_ptr<Job> job;
    Clock::time_point jobStart;
    Clock::time_point askedToEnd;  // of a job that took too long; zero otherwise
    int pagesMade = 0;
    Clock::time_point firstAnswer, lastAnswer;
    bool isUsedUp = false;  // it gets no further job
  };

  void StartWorker();
  void StartMissingWorkers(Clock::time_point now);
  void HandleWorker(Worker& worker, short events);
  void HandleMessage(Worker& worker, std::vector<std::string> message);
  void HandleAnswer(Worker& worker, const std::vector<std::string>& message);
  void HandleEnd(Worker& worker);
  void Dismiss(Worker& worker);
  bool MaySignIn(const std::string& asker) const;
  void AnswerPasswordQuestion(Worker& worker, const std::string& username, bool isKnown);
  void CheckJob(Worker& worker, Clock::time_point now);
  void AssignJobs();
  Worker* FindFreeWorker();
  bool HasHisShare(const std::string& asker) const;
  std::string GetAsker(const PageRequest& request) const;
  bool IsKnown(const std::string& asker) const;
  void ShowInstead(Job job, const char* page);

  EventLoop& loop;
  const size_t count;
  const std::chrono::seconds timeForPage;
  const Deliver deliver;
  const Descriptor comparedBlocks = ComparedBlocks::MakeMemory();  // for all workers
  std::map<pid_t, std::unique_ptr<Worker>> workers;
  std::deque<std::unique_ptr<Job>> queue;
  std::vector<pid_t> ended;  // processes that the system still remembers
  std::map<std::string, std::string> usersOfSessions;
  std::set<std::string> networksOfUsers;
  FailedSignIns failedSignIns;
  Clock::time_point nextStart;  // not before, since the last process ended before it could do anything
  std::chrono::seconds pause{0};
};

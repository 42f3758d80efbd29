/*
 * Decides whether work runs in threads of its own, and how many are worth having. RunSideBySide
 * builds on StartThread and falls back to the calling thread when that returns a thread that is
 * not joinable.
 */
#include "base/threads.h"

#include <algorithm>
#include <exception>
#include <system_error>
#include <vector>

#include "base/errors.h"
#include "base/memory_share.h"
#include "base/system_facts.h"

static bool areThreadsOn = false;
static size_t processesAtWork = 1;

void EnableThreads(bool areOn) {
  areThreadsOn = areOn;
}

bool AreThreadsOn() {
  return areThreadsOn && !IsMemoryLimited();
}

std::thread StartThread(std::function<void()> body) {
  if (!AreThreadsOn()) return {};
  try {
    return std::thread(std::move(body));
  } catch (const std::system_error&) {
    throw Error("$lang_messages.ERROR_CREATE_THREAD");
  }
}

size_t GetThreadCount() {
  // 8 processors shared by 3 processes give 2 threads; shared by 16 they give 0, which is raised
  // to 1. The divisor must not be 0.
  return AreThreadsOn() ? std::max<size_t>(GetProcessorCount() / processesAtWork, 1) : 1;
}

void ShareProcessors(size_t processes) {
  processesAtWork = processes;
}

void RunSideBySide(size_t count, const std::function<void(size_t)>& body) {
  // One slot for each number: the threads store their errors without a lock because no two share a
  // slot and the vector keeps its size.
  std::vector<std::exception_ptr> errors(count);
  auto run = [&](size_t number) {
    try {
      body(number);
    } catch (...) {
      errors[number] = std::current_exception();
    }
  };
  std::vector<std::thread> threads;
  for (size_t number = 1; number < count; number++) {
    try {
      threads.push_back(StartThread([&run, number] { run(number); }));
    } catch (...) {
      errors[number] = std::current_exception();
      // Later numbers are not started, but the threads that run use `errors` and `run` of this
      // frame, so they are still joined before the error is thrown again.
      break;
    }
    if (!threads.back().joinable()) run(number);
  }
  // The calling thread takes number 0 itself, so count - 1 threads are started. While threads are
  // off, 0 therefore runs last.
  if (count > 0) run(0);
  for (std::thread& thread : threads) {
    if (thread.joinable()) thread.join();
  }
  // The error of the lowest number wins, not the earliest in time; the others are dropped.
  for (std::exception_ptr& error : errors) {
    if (error) std::rethrow_exception(error);
  }
}

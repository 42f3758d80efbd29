#include "base/side_thread.h"

#include <utility>

#include "base/errors.h"
#include "base/threads.h"

SideThread::~SideThread() {
  {
    std::lock_guard lock(mutex);
    waiting.clear();
  }
  End();
}

void SideThread::Do(std::function<void()> job) {
  if (!thread.joinable()) {
    if (GetThreadCount() == 1) return job();
    isOver = false;
    thread = StartThread([this] { Work(); });
  }
  constexpr size_t mostWaiting = 4;  // they take memory
  std::unique_lock lock(mutex);
  changed.wait(lock, [this] { return waiting.size() < mostWaiting || error; });
  if (error) std::rethrow_exception(error);
  waiting.push_back(std::move(job));
  changed.notify_one();
}

void SideThread::Finish() {
  End();
  if (error) std::rethrow_exception(error);
}

void SideThread::End() {
  {
    std::lock_guard lock(mutex);
    isOver = true;
    changed.notify_one();
  }
  if (thread.joinable()) thread.join();
}

// Empty when there will be none.
std::function<void()> SideThread::TakeJob() {
  std::unique_lock lock(mutex);
  changed.wait(lock, [this] { return !waiting.empty() || isOver; });
  if (waiting.empty()) return {};
  std::function<void()> job = std::move(waiting.front());
  waiting.pop_front();
  changed.notify_one();
  return job;
}

void SideThread::Work() {
  try {
    TranslateExceptions([this] {
      while (const std::function<void()> job = TakeJob()) job();
    });
  } catch (...) {
    std::lock_guard lock(mutex);
    error = std::current_exception();
    changed.notify_one();
  }
}

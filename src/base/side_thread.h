#pragma once

#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <mutex>
#include <thread>

// Does jobs in a thread of its own, in their order, while the thread that hands them over prepares the next one. With
// one processor, or while threads are off, each is done by whoever hands it over.
//
// After an error nothing more is done. Only one thread may hand over jobs.
class SideThread {
 public:
  SideThread() = default;
  // The job at work comes to its end; those that wait are dropped.
  ~SideThread();
  SideThread(const SideThread&) = delete;
  SideThread& operator=(const SideThread&) = delete;

  // Waits while many others wait already. An error in one of the jobs before is thrown again here.
  void Do(std::function<void()> job);
  // Waits until all jobs are done. An error in one of them is thrown again here.
  void Finish();

 private:
  std::function<void()> TakeJob();
  void Work();
  void End();

  std::mutex mutex;  // of what follows
  std::condition_variable changed;
  std::deque<std::function<void()>> waiting;
  bool isOver = false;       // there will be no more
  std::exception_ptr error;  // of the last job that was done

  std::thread thread;  // from the first job on
};

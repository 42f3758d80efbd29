#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <unordered_map>

// Waits for many descriptors at once. Events are those of poll.
class EventLoop {
 public:
  using Handler = std::function<void(short events)>;

  EventLoop();
  ~EventLoop();
  EventLoop(const EventLoop&) = delete;
  EventLoop& operator=(const EventLoop&) = delete;

  // Calls the handler whenever one of the events has come. POLLERR and POLLHUP come unasked.
  void Watch(int descriptor, short events, Handler handler);
  void SetEvents(int descriptor, short events);
  // Before the descriptor is closed. A handler may do this for any descriptor, also for its own.
  void Forget(int descriptor);

  // Waits, at most so long, and calls the handlers.
  void Run(int milliseconds);

 private:
  struct Watched {
    Handler handler;
    short events;
    uint32_t serial;  // tells it from another one that had the same descriptor
  };

  int epoll;
  uint32_t lastSerial = 0;
  std::unordered_map<int, std::shared_ptr<Watched>> watched;
};

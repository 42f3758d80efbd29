/*
 * Wraps epoll and calls a handler for each ready descriptor. Each registration gets a new serial,
 * which travels through the kernel beside the descriptor; Run compares it, because an earlier
 * handler of the same batch may have closed a descriptor whose number is already in use again.
 */
#include "web/event_loop.h"

#include <sys/epoll.h>
#include <unistd.h>

// The events of epoll have the values of those of poll.

EventLoop::EventLoop() : epoll(epoll_create1(EPOLL_CLOEXEC)) {}

EventLoop::~EventLoop() {
  close(epoll);
}

static epoll_event MakeEvent(int descriptor, short events, uint32_t serial) {
  epoll_event event = {};
  // Through uint16_t, since a negative short would spread its sign into the high bits, where epoll
  // keeps flags such as EPOLLET.
  event.events = static_cast<uint16_t>(events);
  event.data.u64 = static_cast<uint64_t>(serial) << 32 | static_cast<uint32_t>(descriptor);
  return event;
}

void EventLoop::Watch(int descriptor, short events, Handler handler) {
  epoll_event event = MakeEvent(descriptor, events, ++lastSerial);
  epoll_ctl(epoll, EPOLL_CTL_ADD, descriptor, &event);
  watched[descriptor] = std::make_shared<Watched>(Watched{std::move(handler), events, lastSerial});
}

void EventLoop::SetEvents(int descriptor, short events) {
  // Throws for a descriptor that is not watched.
  Watched& entry = *watched.at(descriptor);
  if (entry.events == events) return;
  entry.events = events;
  epoll_event event = MakeEvent(descriptor, events, entry.serial);
  epoll_ctl(epoll, EPOLL_CTL_MOD, descriptor, &event);
}

void EventLoop::Forget(int descriptor) {
  epoll_ctl(epoll, EPOLL_CTL_DEL, descriptor, nullptr);
  watched.erase(descriptor);
}

void EventLoop::Run(int milliseconds) {
  epoll_event events[4096];  // most that are ready have their turn at once, however many strangers knock
  const int count = epoll_wait(epoll, events, std::size(events), milliseconds);
  // A failed wait gives -1, so no handler runs.
  for (int i = 0; i < count; i++) {
    const auto entry = watched.find(static_cast<int>(static_cast<uint32_t>(events[i].data.u64)));
    if (entry == watched.end() || entry->second->serial != events[i].data.u64 >> 32) continue;
    const std::shared_ptr<Watched> kept = entry->second;  // the handler may forget itself
    kept->handler(static_cast<short>(events[i].events));
  }
}

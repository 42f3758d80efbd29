#pragma once

#include <chrono>
#include <functional>
#include <thread>

// For what another process or thread does. False when that takes minutes: then it does not do it any more.
inline bool WaitFor(const std::function<bool()>& condition,
                    std::chrono::microseconds pause = std::chrono::milliseconds(10)) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(5);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(pause);
  }
  return true;
}

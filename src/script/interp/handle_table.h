#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <utility>

// Things that scripts hold by a number: open files, locks, images. The numbers count up from 1 and are
// never used again, so that an old one finds nothing. One thing is used by one thread at a time.
template <class T>
class HandleTable {
 public:
  int32_t Add(T thing) {
    std::lock_guard guard(mutex);
    things.emplace(++last, std::move(thing));
    return last;
  }
  // What the number stands for, or null.
  T* Find(int32_t handle) {
    std::lock_guard guard(mutex);
    auto found = things.find(handle);
    return found == things.end() ? nullptr : &found->second;
  }
  void Remove(int32_t handle) {
    std::lock_guard guard(mutex);
    things.erase(handle);
  }

 private:
  std::mutex mutex;
  std::map<int32_t, T> things;
  int32_t last = 0;
};

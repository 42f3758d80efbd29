#pragma once

#include <cstdint>
#include <map>
#include <utility>

// Things that the scripts of a run hold by a number: open files, locks, images. The numbers count up from 1 and are
// never used again, so that an old one finds nothing.
template <class T>
class HandleTable {
 public:
  int32_t Add(T thing) {
    things.emplace(++last, std::move(thing));
    return last;
  }
  // What the number stands for, or null.
  T* Find(int32_t handle) {
    auto found = things.find(handle);
    return found == things.end() ? nullptr : &found->second;
  }
  void Remove(int32_t handle) { things.erase(handle); }

 private:
  std::map<int32_t, T> things;
  int32_t last = 0;
};

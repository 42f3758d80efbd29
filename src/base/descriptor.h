#pragma once

#include <unistd.h>

#include <utility>

// An open file or connection that is closed at the end of its scope; -1 when there is none.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number(number) {}
  ~Descriptor() { Close(); }
  Descriptor(Descriptor&& other) noexcept : number(other.Release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number, other.number);
    return *this;
  }

  int Get() const { return number; }
  bool IsOpen() const { return number >= 0; }
  void Close() {
    if (number >= 0) close(Release());
  }
  // The caller closes it.
  int Release() { return std::exchange(number, -1); }

 private:
  int number = -1;
};

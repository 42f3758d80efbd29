#pragma once

#include <atomic>
#include <cstdint>

#include "base/descriptor.h"

// A number for an open file, which no other file gets that takes its place later. 0 when there is none.
uint64_t GetFileNumber(int descriptor);

// Remembers for a file which of its blocks were compared with their sums and found right, in memory that
// processes share: a new one need not compare them again.
//
// What it remembers is one number for all that has to be the same: the file, the block, its sums. That is written at
// once, so that a process may be killed at any moment. The memory never grows: new numbers take the places of older
// ones, whose blocks are compared again. So are all on another day, since the disk may change bytes at any time.
class ComparedBlocks {
 public:
  explicit ComparedBlocks(uint64_t fileNumber) : file(fileNumber) {}

  bool Contains(uint64_t block, uint64_t sum) const;
  void Add(uint64_t block, uint64_t sum) const;

  // Makes such memory; the system gives what is used of it.
  static Descriptor MakeMemory();
  // From now on this process uses it. Without a call it remembers nothing here.
  static void UseMemory(const Descriptor& memory);

 private:
  std::atomic<uint64_t>& GetPlace(uint64_t block) const;
  uint64_t GetNumber(uint64_t block, uint64_t sum) const;

  const uint64_t file;
};

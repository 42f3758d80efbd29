#pragma once

#include <cstdint>

// How much of the machine's memory this process may take, and who gives way when that runs out. Programs that it starts
// are bound by neither.

// What counts for the limit below: all memory but that of files.
uint64_t GetOwnMemory();

// From now on the process gets no more than so much; what needs more ends with std::bad_alloc. It starts no threads
// then, as each would count with its whole stack. The sanitizers need more than any limit: with them there is none.
void LimitMemory(uint64_t most);
void LiftMemoryLimit();
bool IsMemoryLimited();

// When the machine has no memory left, the system ends this process before others.
void GiveWayToOthers();

// As long as one lives, the process has the rights with which it was started: what it starts gets these.
class OrdinaryShare {
 public:
  OrdinaryShare();
  ~OrdinaryShare();
  OrdinaryShare(const OrdinaryShare&) = delete;
  OrdinaryShare& operator=(const OrdinaryShare&) = delete;
};

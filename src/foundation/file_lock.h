#pragma once

#include "foundation/sstring.h"

class RunContext;

// A lock between processes: an flock on an empty lock file. It ends with its holder, however that ends and whatever
// children it has started. The lock file stays: removing it would let two processes hold the same lock.
// Two FileLocks of one process on one path exclude each other as well.
class FileLock {
 public:
  enum Kind { Exclusive, Shared };

  // Does not lock yet.
  explicit FileLock(const sstring& path, Kind kind = Exclusive) : pathname(path), kind(kind) {}
  // Locks at once, waiting for other holders.
  FileLock(RunContext& ctx, const sstring& path, Kind kind = Exclusive);
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

  // Waits until the lock is free.
  void Acquire(RunContext& ctx);
  // False, without waiting, when somebody else holds the lock.
  bool TryAcquire(RunContext& ctx);
  void Release(RunContext& ctx);
  bool IsHeld() const { return held; }
  const char* GetPathname() const { return pathname.c_str(); }

  // Whether somebody holds the exclusive lock. A lock file that does not exist is not locked.
  static bool IsLocked(RunContext& ctx, const sstring& path);

 private:
  void Open(RunContext& ctx);

  sstring pathname;
  Kind kind;
  int descriptor = -1;  // stays open from the first Acquire on
  bool held = false;
};

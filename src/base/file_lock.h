#pragma once

#include <functional>

#include "base/sstring.h"

// A lock between processes: an flock on an empty lock file. It ends with its holder, however that ends and whatever
// children it has started. Lock files stay, or go through RemoveIfFree: plain removing would let two processes hold
// the same lock. Two FileLocks of one process on one path exclude each other as well.
class FileLock {
 public:
  enum Kind { Exclusive, Shared };

  enum Later { LockLater };

  FileLock(Later, const sstring& path, Kind kind = Exclusive) : pathname(path), kind(kind) {}
  // Locks at once, waiting for other holders.
  FileLock(const sstring& path, Kind kind = Exclusive);
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

  // Waits until the lock is free.
  void Acquire();
  // False, without waiting, when somebody else holds the lock.
  bool TryAcquire();
  // False when somebody else keeps the lock for longer than a moment, as IsLocked and RemoveIfFree have it.
  bool AcquireSoon();
  void Release();
  // Ends the lock and removes its file. Who waits for it gets a new one.
  void Remove();
  const char* GetPathname() const { return pathname.c_str(); }

  // Whether somebody holds the exclusive lock. A lock file that does not exist is not locked.
  static bool IsLocked(const sstring& path);
  // The same for a thread without a context: a file that cannot be asked counts as not locked.
  static bool SeemsLocked(const sstring& path);

  // Removes the lock file unless somebody holds the lock. Who asks for the lock at that moment gets a new file.
  // `beforeRemoval` runs while the lock is held, for what belongs to its dead owner. False when it was not free.
  static bool RemoveIfFree(const sstring& path, const std::function<void()>& beforeRemoval = {});

 private:
  void Open();
  // Whether the lock file was removed after it had been opened. Closes it then.
  bool WasRemoved();

  sstring pathname;
  Kind kind;
  int descriptor = -1;  // stays open from the first Acquire on
  bool held = false;
};

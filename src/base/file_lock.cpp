#include "base/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "base/debug_output.h"
#include "base/errors.h"
#include "base/system_facts.h"

namespace {

// Like flock, but goes on after a signal.
int Flock(int descriptor, int operation) {
  int result;
  do {
    result = flock(descriptor, operation);
  } while (result != 0 && errno == EINTR);
  return result;
}

}  // namespace

FileLock::FileLock(const sstring& path, Kind kind) : FileLock(LockLater, path, kind) {
  Acquire();
}

// Closing the only descriptor of the open file releases the lock.
FileLock::~FileLock() {
  if (descriptor >= 0) close(descriptor);
}

void FileLock::Open() {
  if (descriptor >= 0) return;
  descriptor = open(pathname.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  // The lock file may belong to another user; on a local file system reading rights are enough to lock it.
  const int error = errno;
  if (descriptor < 0 && error == EACCES) descriptor = open(pathname.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) throw Error("$lang_messages.ERROR_CANT_OPEN_LOCK_FILE_ERROR", {pathname, SystemErrorText(error)});
}

bool FileLock::WasRemoved() {
  struct stat info;
  if (fstat(descriptor, &info) != 0 || info.st_nlink != 0) return false;
  close(std::exchange(descriptor, -1));
  return true;
}

void FileLock::Acquire() {
  DebugLine(Debug::Files, "Acquiring file lock for ", pathname);
  do {
    Open();
    if (Flock(descriptor, kind == Exclusive ? LOCK_EX : LOCK_SH) != 0)
      throw Error("$lang_messages.ERROR_CANT_OBTAIN_LOCK [flock()]", {pathname, SystemErrorText(errno)});
  } while (WasRemoved());
  held = true;
  DebugLine(Debug::Files, "Acquired file lock for ", pathname);
}

bool FileLock::TryAcquire() {
  // IsLocked, in any process, holds the lock for a moment: only who still has it a little later is a holder.
  constexpr int attempts = 3;
  for (int attempt = 1;; attempt++) {
    Open();
    if (Flock(descriptor, (kind == Exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB) == 0) {
      if (WasRemoved()) continue;
      return held = true;
    }
    if (errno != EWOULDBLOCK)
      throw Error("$lang_messages.ERROR_CANT_OBTAIN_LOCK [flock()]", {pathname, SystemErrorText(errno)});
    if (attempt == attempts) return false;
    SleepMilliseconds(1);
  }
}

bool FileLock::AcquireSoon() {
  constexpr int attempts = 400;  // which take a second
  for (int attempt = 0; attempt < attempts; attempt++) {
    if (TryAcquire()) return true;
  }
  return false;
}

void FileLock::Release() {
  if (!held) return;
  if (Flock(descriptor, LOCK_UN) != 0)
    throw Error("$lang_messages.ERROR_CANT_UNLOCK_LOCKFILE", {pathname, SystemErrorText(errno)});
  held = false;
  DebugLine(Debug::Files, "Released file lock for ", pathname);
}

void FileLock::Remove() {
  if (!held) return;
  unlink(pathname.c_str());
  Release();
}

bool FileLock::IsLocked(const sstring& path) {
  int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) {
    if (errno == ENOENT) return false;
    throw Error("$lang_messages.ERROR_CANT_OPEN_LOCK_FILE_ERROR", {path, SystemErrorText(errno)});
  }
  // A shared lock, so that processes that ask at the same time do not take each other for the holder.
  int error = Flock(descriptor, LOCK_SH | LOCK_NB) == 0 ? 0 : errno;
  close(descriptor);
  if (error != 0 && error != EWOULDBLOCK)
    throw Error("$lang_messages.ERROR_CANT_CHECK_LOCK_FILE_ERROR", {path, SystemErrorText(error)});
  return error == EWOULDBLOCK;
}

bool FileLock::SeemsLocked(const sstring& path) {
  int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return false;
  bool isLocked = Flock(descriptor, LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
  close(descriptor);
  return isLocked;
}

bool FileLock::RemoveIfFree(const sstring& path, const std::function<void()>& beforeRemoval) {
  FileLock lock(LockLater, path);
  if (!lock.TryAcquire()) return false;
  if (beforeRemoval) beforeRemoval();
  unlink(path.c_str());
  return true;
}

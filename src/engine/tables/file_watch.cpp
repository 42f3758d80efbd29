/*
 * Tells by device and inode number whether a path still leads to what was opened, and marks a
 * directory as in use with a shared lock on the open descriptor.
 */
#include "engine/tables/file_watch.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>

#include "base/errors.h"
#include "base/system_facts.h"

FileWatch::FileWatch(const std::string& path) : path(path), descriptor(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {
  if (!descriptor.IsOpen()) throw Error("$lang_messages.ERROR_OPENING_MAPPED_FILE", {path, SystemErrorText(errno)});
}

bool FileWatch::IsReplaced() const {
  struct stat own, current;
  if (fstat(descriptor.Get(), &own) != 0 || stat(path.c_str(), &current) != 0) return true;
  return own.st_ino != current.st_ino || own.st_dev != current.st_dev;
}

void FileWatch::Hold() const {
  flock(descriptor.Get(), LOCK_SH | LOCK_NB);
}

// A shared lock elsewhere makes the exclusive one fail at once. If it is granted, closing the
// descriptor on return gives it up.
bool FileWatch::IsHeld(const std::string& directory) {
  const Descriptor descriptor(open(directory.c_str(), O_RDONLY | O_CLOEXEC));
  return descriptor.IsOpen() && flock(descriptor.Get(), LOCK_EX | LOCK_NB) != 0;
}

#include "base/growing_logs.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "base/descriptor.h"

static Descriptor Open(const std::string& path) {
  return Descriptor(open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666));
}

// Another process may have done it already: then the path names another file than the one that is too large.
static void SetAside(const std::string& path, const Descriptor& log) {
  struct stat own = {}, current = {};
  flock(log.Get(), LOCK_EX);
  fstat(log.Get(), &own);
  if (stat(path.c_str(), &current) == 0 && current.st_ino == own.st_ino) rename(path.c_str(), (path + ".1").c_str());
}

// Of a line that came to its end on a full disk: the next one would continue it.
static void TakeBack(const Descriptor& log, off_t written) {
  struct stat info = {};
  const off_t end = lseek(log.Get(), 0, SEEK_CUR);
  if (fstat(log.Get(), &info) == 0 && info.st_size == end) (void)!ftruncate(log.Get(), end - written);
}

void AppendLogLine(const std::string& path, std::string_view line, off_t largest) {
  Descriptor log = Open(path);
  struct stat info = {};
  if (log.IsOpen() && fstat(log.Get(), &info) == 0 && S_ISREG(info.st_mode) && info.st_size >= largest) {
    SetAside(path, log);
    log = Open(path);
  }
  if (!log.IsOpen()) return;
  const ssize_t written = write(log.Get(), line.data(), line.size());
  if (written > 0 && written < static_cast<ssize_t>(line.size())) TakeBack(log, written);
}

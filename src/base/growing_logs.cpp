#include "base/growing_logs.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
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

int AppendLogLine(const std::string& path, std::string_view line, off_t largest) {
  Descriptor log = Open(path);
  struct stat info = {};
  if (log.IsOpen() && fstat(log.Get(), &info) == 0 && S_ISREG(info.st_mode) && info.st_size >= largest) {
    SetAside(path, log);
    log = Open(path);
  }
  if (!log.IsOpen()) return 0;
  const ssize_t written = write(log.Get(), line.data(), line.size());
  return written == static_cast<ssize_t>(line.size()) ? 0 : written < 0 ? errno : ENOSPC;
}

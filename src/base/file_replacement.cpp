#include "base/file_replacement.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <utility>

#include "base/descriptor.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/system_facts.h"

namespace {

sstring BehindLinks(const sstring& path) {
  char resolved[PATH_MAX];
  if (realpath(path.c_str(), resolved)) return resolved;
  // A link to a file that does not exist yet: the file is made where the link points.
  ssize_t length = readlink(path.c_str(), resolved, sizeof resolved - 1);
  if (length <= 0) return path;
  sstring target(resolved, length);
  return target.starts_with('/') ? target : path.substr(0, path.rfind('/') + 1) + target;
}

std::string GetFolder(const std::string& path) {
  const size_t slash = path.rfind('/');
  return slash == path.npos ? "." : path.substr(0, slash + 1);
}

// Whether another user may have put the file there, to read what this one writes, or to hold it up with a pipe that
// nobody reads. What belongs to him in a folder of his own is meant to be written to, unless it is a pipe.
bool IsPlanted(const struct stat& file, const std::string& path) {
  struct stat folder;
  if (file.st_uid == geteuid() || stat(GetFolder(path).c_str(), &folder) != 0) return false;
  const bool isShared = (folder.st_mode & (S_IWGRP | S_IWOTH)) != 0;
  return isShared || (S_ISFIFO(file.st_mode) && folder.st_uid != 0 && folder.st_uid != geteuid());
}

// Gives a file the contents of another one, where the two cannot change places: a file of a container is often a place
// of its own. The old contents come back when there is no room for the new ones. False leaves the reason in errno.
bool CopyIntoPlace(int source, const std::string& path) {
  const Descriptor target(open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW));
  if (!target.IsOpen()) return false;
  auto read = [](int file, std::string& bytes) {
    char buffer[1 << 16];
    ssize_t n;
    while ((n = pread(file, buffer, sizeof buffer, static_cast<off_t>(bytes.size()))) > 0)
      bytes.append(buffer, static_cast<size_t>(n));
    return n == 0;
  };
  auto write = [&target](const std::string& bytes) {
    const ssize_t length = static_cast<ssize_t>(bytes.size());
    return pwrite(target.Get(), bytes.data(), bytes.size(), 0) == length && ftruncate(target.Get(), length) == 0 &&
           fsync(target.Get()) == 0;
  };
  std::string oldBytes, newBytes;
  if (!read(target.Get(), oldBytes) || !read(source, newBytes)) return false;
  const bool isDone = write(newBytes);
  const int error = errno;
  if (!isDone) write(oldBytes);
  errno = error;
  return isDone;
}

}  // namespace

void FlushDirectory(const std::string& directory) {
  const Descriptor descriptor(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (descriptor.IsOpen()) fsync(descriptor.Get());
}

sstring HiddenSiblingPath(const sstring& path) {
  static std::atomic<unsigned> serial{0};
  int64_t nameStart = path.rfind('/') + 1;
  constexpr size_t longestName = 200;  // leaves room for the rest in the 255 bytes of a file name
  const std::string name = path.substr(nameStart, longestName);
  return path.substr(0, nameStart) + "." + name + "." + std::to_string(getpid()) + "-" + std::to_string(serial++);
}

sstring PathOfHiddenSibling(const sstring& path) {
  const sstring plain = WithoutFinalSlash(path);
  const size_t nameStart = plain.rfind('/') + 1;
  const std::string name = plain.substr(nameStart);
  return IsHiddenSiblingName(name) ? plain.substr(0, nameStart) + name.substr(1, name.rfind('.') - 1) : path;
}

bool IsHiddenSiblingName(std::string_view name) {
  constexpr const char* digits = "0123456789";
  size_t dash = name.find_last_not_of(digits);
  if (!name.starts_with('.') || dash == name.npos || name[dash] != '-') return false;
  size_t dot = name.find_last_not_of(digits, dash - 1);
  return dot != name.npos && dot > 0 && name[dot] == '.';
}

int PutInPlaceWithoutFlush(const sstring& newPath, const sstring& path) {
  // ext4 writes a file to the disk when it is renamed to the name of another one, but not when the two change names.
  if (renameat2(AT_FDCWD, newPath.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) == 0)
    return unlink(newPath.c_str());
  return rename(newPath.c_str(), path.c_str());
}

FileReplacement::FileReplacement(const sstring& typedPath, unsigned mode, Links links)
    : path(links == Links::Follow || typedPath.starts_with("/dev/") ? BehindLinks(typedPath) : typedPath) {
  struct stat old;
  const bool exists = lstat(path.c_str(), &old) == 0 && !S_ISLNK(old.st_mode);
  if (exists && S_ISDIR(old.st_mode)) throw Error("$lang_messages.ERROR_FILE_IS_DIRECTORY", {typedPath});
  const bool isStandardStream = typedPath.starts_with("/dev/std");  // which may have been redirected to a file
  const bool isTakenOver = exists && (links == Links::Follow || !IsPlanted(old, path));
  if (isStandardStream || (isTakenOver && !S_ISREG(old.st_mode))) {
    stream = fopen(typedPath.c_str(), "ae");
  } else {
    OpenBeside(isTakenOver ? 0600 : mode);
    if (!stream && isTakenOver && access(path.c_str(), W_OK) == 0) {  // there can be no file beside it
      newPath.clear();
      stream = tmpfile();
      isCopiedIntoPlace = stream != nullptr;
    } else if (stream && isTakenOver) {
      // Only root can give a file away; whoever may replace the file of another user becomes its owner.
      if (fchown(fileno(stream), old.st_uid, old.st_gid) != 0 && fchown(fileno(stream), -1, old.st_gid) != 0) errno = 0;
      fchmod(fileno(stream), old.st_mode & 07777);
    }
  }
  if (!stream)
    throw WriteError("$lang_messages.ERROR_WRITE_FILE", {PathOfHiddenSibling(typedPath), SystemErrorText(errno)});
}

void FileReplacement::OpenBeside(unsigned mode) {
  int descriptor;
  do {
    newPath = HiddenSiblingPath(path);
    descriptor = open(newPath.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
  } while (descriptor < 0 && errno == EEXIST);
  if (descriptor < 0) return;
  if (mode != defaultMode) fchmod(descriptor, mode);  // somebody has chosen it: the umask has no say
  stream = fdopen(descriptor, "w");
}

FileReplacement::~FileReplacement() {
  if (!stream) return;
  fclose(stream);
  if (!newPath.empty()) unlink(newPath.c_str());
}

void FileReplacement::Write(std::string_view data) {
  if (data.empty()) return;
  written += data.size();
  if (fwrite(data.data(), 1, data.size(), stream) != data.size()) RaiseWriteError(errno);
}

void FileReplacement::Finish() {
  bool isFile = !newPath.empty();
  if (fflush(stream) != 0 || (isFile && flushToDisk && fsync(fileno(stream)) != 0)) RaiseWriteError(errno);
  if (isCopiedIntoPlace && !CopyIntoPlace(fileno(stream), path)) RaiseWriteError(errno);
  int closed = fclose(std::exchange(stream, nullptr));
  if (closed == 0 && isFile)
    closed = flushToDisk ? rename(newPath.c_str(), path.c_str()) : PutInPlaceWithoutFlush(newPath, path);
  if (closed != 0 && isFile && errno == EBUSY) {
    const Descriptor source(open(newPath.c_str(), O_RDONLY | O_CLOEXEC));
    if (source.IsOpen() && CopyIntoPlace(source.Get(), path)) closed = unlink(newPath.c_str());
  }
  if (closed != 0) {
    int error = errno;
    if (isFile) unlink(newPath.c_str());
    struct stat old;
    if (error == EPERM && lstat(path.c_str(), &old) == 0 && old.st_uid != geteuid()) {
      throw Error("$lang_messages.ERROR_FILE_OF_OTHERS", {path});
    }
    RaiseWriteError(error);
  }
  if (!isFile || !flushToDisk) return;
  FlushDirectory(GetFolder(path));
}

void FileReplacement::RaiseWriteError(int error) {
  throw WriteError("$lang_messages.ERROR_WRITE_SHORT", {path, std::to_string(written), SystemErrorText(error)});
}

/*
 * Maps files into memory and keeps the mapping long enough while they grow. Opening sets the
 * descriptor and the size; Resize, Append and FollowGrowth then change the file or look at it
 * again, let Map extend the view, and set the size last. Earlier mappings stay until Unmap, so
 * pointers into them outlive growth. Once KeepMappings was called, read-only mappings can pass on
 * closing to a store shared by the whole process, from which a later opening of the same file
 * takes them.
 */
#include "base/mapped_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <map>
#include <mutex>
#include <utility>

#include "base/errors.h"
#include "base/files.h"
#include "base/system_facts.h"

namespace {

// Keeps mappings of files that nobody has open any more. A file can be deleted meanwhile, but no other one gets its
// number as long as it is mapped.
class KeptMappings {
 public:
  void Start() { isOn = true; }

  // False when it is not kept.
  bool Add(int descriptor, std::span<char> mapping) {
    constexpr size_t mostFiles = 1000;
    struct stat info;
    if (!isOn || fstat(descriptor, &info) != 0) return false;
    std::lock_guard lock(mutex);
    // A file has one entry at most, so a second mapping of it is refused, as is one that finds the
    // store full. The caller still owns a refused mapping.
    return mappings.size() < mostFiles && mappings.try_emplace({info.st_dev, info.st_ino}, mapping).second;
  }
  // That of a file; an empty one when there is none so long.
  std::span<char> Take(int descriptor, uint64_t neededLength) {
    struct stat info;
    if (!isOn || fstat(descriptor, &info) != 0) return {};
    std::lock_guard lock(mutex);
    const auto found = mappings.find({info.st_dev, info.st_ino});
    if (found == mappings.end() || found->second.size() < neededLength) return {};
    // Taking removes the entry, so a mapping has one owner at a time, who must unmap it or add it
    // again.
    return mappings.extract(found).mapped();
  }

 private:
  std::atomic<bool> isOn = false;
  std::mutex mutex;
  std::map<std::pair<dev_t, ino_t>, std::span<char>> mappings;
};

KeptMappings keptMappings;

}  // namespace

void MappedFile::KeepMappings() {
  keptMappings.Start();
}

// Built on the constructor that cannot fail, so that the destructor cleans up after an error.
MappedFile::MappedFile(const sstring& path, Access access, uint64_t sizeWhenMissing) : MappedFile(access, path) {
  Open();
  // An existing file that is empty gets this size too, not just a new one.
  if (size == 0 && access == ReadWrite && sizeWhenMissing > 0) {
    Resize(sizeWhenMissing);
  } else if (int error = Map(size)) {
    throw Error("$lang_messages.ERROR_READING_MAPPED_FILE", {path, SystemErrorText(error)});
  }
}

MappedFile::~MappedFile() {
  // Must precede the close, as the store identifies the file through the descriptor.
  Unmap();
  if (descriptor >= 0) close(descriptor);
}

void MappedFile::Open() {
  if (path.empty()) {
    // Without a path the file lives in memory only and vanishes with its last descriptor and
    // mapping.
    descriptor = memfd_create("korvane", MFD_CLOEXEC);
  } else {
    descriptor = open(path.c_str(), access == ReadOnly ? O_RDONLY | O_CLOEXEC : O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  }
  struct stat info;
  if (descriptor < 0 || fstat(descriptor, &info) != 0)
    throw Error("$lang_messages.ERROR_OPENING_MAPPED_FILE", {path, SystemErrorText(errno)});
  size = info.st_size;
}

int MappedFile::Map(uint64_t neededLength) {
  // The last mapping is the longest, since another is added only when it is too short.
  if (neededLength == 0 || (!mappings.empty() && mappings.back().length >= neededLength)) return 0;
  const std::span<char> kept = access == ReadOnly ? keptMappings.Take(descriptor, neededLength) : std::span<char>();
  if (!kept.empty()) {
    data = kept.data();
    mappings.push_back({data, kept.size()});
    return 0;
  }
  // Room for as much again: a file that grows in small steps is seldom mapped anew, and has few mappings in the end.
  const uint64_t length = 2 * neededLength;
  void* mapped =
      mmap(nullptr, length, access == ReadOnly ? PROT_READ : PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
  if (mapped == MAP_FAILED) return errno;
  data = static_cast<char*>(mapped);
  mappings.push_back({data, length});
  return 0;
}

void MappedFile::Unmap() {
  for (const Mapping& mapping : mappings) {
    const bool isKept = access == ReadOnly && keptMappings.Add(descriptor, {mapping.start, mapping.length});
    if (!isKept) munmap(mapping.start, mapping.length);
  }
  mappings.clear();
  data = nullptr;
}

int MappedFile::TakeSpace(uint64_t newSize) {
  if (newSize < size) return ftruncate(descriptor, newSize) == 0 ? 0 : errno;
  // Reserves the disk space now, so that a full disk is an error here and not a signal on a later
  // write through the mapping. It returns the error number itself instead of setting errno.
  return posix_fallocate(descriptor, size, newSize - size);
}

void MappedFile::Resize(uint64_t newSize) {
  if (newSize == size) return;
  int error = TakeSpace(newSize);
  if (error == 0) error = Map(newSize);
  if (error != 0) RaiseWriteError(error);
  size = newSize;
}

void MappedFile::Append(std::string_view bytes) {
  uint64_t end = size;
  int error = 0;
  while (!bytes.empty() && error == 0) {
    ssize_t written = pwrite(descriptor, bytes.data(), bytes.size(), end);
    if (written < 0) {
      // An interrupted call has written nothing and is repeated. A short write is continued with
      // the remaining bytes.
      error = errno == EINTR ? 0 : errno;
      continue;
    }
    bytes.remove_prefix(written);
    end += written;
  }
  if (error == 0) error = Map(end);
  // Cuts off what was partly written: if 30 of 50 bytes reached a file of 100, it goes back to
  // 100. The result is ignored because the first error is the one to report.
  if (error != 0) {
    (void)!ftruncate(descriptor, size);
    RaiseWriteError(error);
  }
  size = end;
}

// Reads through the descriptor, so it does not depend on what is mapped.
bool MappedFile::TryRead(uint64_t position, char* buffer, size_t length) const {
  return ReadAt(descriptor, position, buffer, length);
}

void MappedFile::ReleaseMemory() const {
  // Loses no data: the mappings are shared with the file, and the next access fetches the pages
  // again.
  for (const Mapping& mapping : mappings) madvise(mapping.start, mapping.length, MADV_DONTNEED);
}

void MappedFile::FollowGrowth() {
  struct stat info;
  // If the file has shrunk, the mapping stays and just the size is lowered.
  int error = fstat(descriptor, &info) == 0 ? Map(info.st_size) : errno;
  if (error != 0) throw Error("$lang_messages.ERROR_READING_MAPPED_FILE", {path, SystemErrorText(error)});
  size = info.st_size;
}

void MappedFile::RaiseWriteError(int error) {
  throw WriteError("$lang_messages.ERROR_WRITING_MAPPED_FILE", {path, SystemErrorText(error)});
}
